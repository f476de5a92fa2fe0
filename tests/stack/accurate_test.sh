#!/usr/bin/env bash
# Jobs with "Accurate = yes" notice what was deleted and renamed: each state of a folder comes back as it was, without
# what had gone by then. And estimates of such a Job.
source "$(dirname "$0")/functions.sh"
cat >"$dir/etc/more-director.conf" <<'CONF'
Job { Name = Exact; Type = Backup; Agent Type = file_system; Client = client; FileSet = Listed; Storage = storage
  Pool = Default; Messages = Standard; Accurate = yes }
CONF
start_system
job=Exact
states=()

save() { # LEVEL
    backup "$1"
    entries "$tree" >"$work/state$jobid"
    states+=("$jobid")
}

estimate() { # LEVEL; prints the names of what would be saved
    console "estimate job=$job level=$1 listing" | sed -n "s|^[-dl].*  $tree||p" | sort | tr '\n' ' '
}

mkdir -p "$tree"/{folder/deep,stays}
for name in changes goes "old name" folder/one folder/two folder/three folder/deep/file stays/file; do
    printf '%s\n' "$name" >"$tree/$name"
done
printf 'one\n' >"$tree/same size"
for name in a b c; do ln "$tree/stays/file" "$tree/stays/$name"; done
ln -s goes "$tree/link"
for i in {1..9}; do # links whose data lie under the other name, whichever the walk meets first
    mkdir "$tree"/{first,second}$i
    printf '%s\n' "$i" >"$tree/first$i/report"
    ln "$tree/first$i/report" "$tree/second$i/report"
done
mkdir "$tree"/{blue,green}
touch -d '2001-02-03 04:05:06' "$tree/folder/deep/file" "$tree/old name"
save Full

printf 'later\n' >"$tree/changes"
rm "$tree/goes" "$tree/stays/a"
mv "$tree/old name" "$tree/new name"
mv "$tree/folder" "$tree/moved"
printf 'two\n' >"$tree/same size"
save Incremental

printf 'six\n' >"$tree/same size"
rm "$tree/moved/one" "$tree/stays/file" "$tree/link" # the name under which the data of two links was saved
mkdir "$tree/goes" # where a file was
printf 'inside\n' >"$tree/goes/inside"
save Differential

rm -r "$tree/goes" "$tree/moved/two"
printf 'a file again\n' >"$tree/goes"
save Incremental

rm "$tree/moved/three" "$tree/stays/c"
let_changes_age
save Incremental

# What changed its name with a folder above it looks as old as it is.
echo 1.2 >"$tree/blue/version" # both with the same times, and of one size
echo 1.3 >"$tree/green/version"
let_changes_age
save Incremental
mv "$tree/blue" "$tree/new"
mv "$tree/green" "$tree/blue"
mv "$tree/new" "$tree/green"
for i in {1..9}; do mv "$tree/first$i" "$tree/renamed$i"; done
let_changes_age
save Incremental
[[ $(estimate Incremental) == "" ]] || fail "a job saves again what the last one has: $(estimate Incremental)"

printf 'x' >>"$tree/changes"
rm "$tree/moved/deep/file"
[[ $(estimate Incremental) == "/changes /moved/deep " ]] || fail "the estimate lists: $(estimate Incremental)"
rm -r "$tree/moved" # no restore may find them there

restore "select current"
expect_same "$work/state$jobid" "$restored$tree" "the newest state"
for id in "${states[@]}"; do
    restored=$work/at$id
    expect_ok "$(start_job "restore client=$client where=$restored all done yes" 12 "$id")" "the restore of a state"
    expect_same "$work/state$id" "$restored$tree" "the state at JobId $id"
done

# When the catalog has forgotten what was there, only a Full can tell what has gone since.
mkdir "$tree/remembered"
printf 'goes\n' >"$tree/remembered/goes"
backup Incremental
console "purge files jobid=$jobid" >/dev/null
rm "$tree/remembered/goes"
save Incremental
[[ $(catalog "SELECT Level FROM Job WHERE JobId=$jobid") == F ]] || fail "a job builds on files that the catalog doesn't know"
restore "select current"
expect_same "$work/state$jobid" "$restored$tree" "the state after a purge of file records"
