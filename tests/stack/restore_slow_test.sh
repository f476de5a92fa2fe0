#!/usr/bin/env bash
# Restores by the console, compared byte for byte with what the folder was at the time: after a Full and Incrementals, by
# tree, by name, by date and by job, with hard links, deleted files and names that need care.
source "$(dirname "$0")/functions.sh"
start_system

back_up() { # LEVEL STATE: keeps a copy of the folder as it is now
    backup "$1" accurate=yes
    cp -a "$tree" "$work/$2"
}

restore() { # ARGUMENTS [ANSWER ...]; the result is in $back
    to="$work/to a\\b'$((++count))"
    back=$to$tree
    expect_ok "$(start_job "restore client=$client $1 where=\"$to\" yes" "${@:2}")" "restore $1"
}
count=0

expect_state() { # STATE WHAT
    diff -r --no-dereference "$work/$1" "$back" || fail "$2: not what was saved"
    [[ $back/big -ef $back/sub/link ]] || fail "$2: the hard link is a file of its own"
}

mkdir "$tree"/{sub,empty}
head -c 3000000 /dev/urandom >"$tree/big"
ln "$tree/big" "$tree/sub/link"
ln -s big "$tree/soft"
echo 1 >"$tree/changes"
echo 1 >"$tree/goes"
echo 1 >"$tree/a[1] 'x' \\ *"
back_up Full first
sleep 1
date=$(date "+%F %T") # nothing of the next state began before
sleep 1
echo 22 >"$tree/changes"
rm "$tree/goes"
back_up Incremental second
echo 333 >"$tree/changes"
echo 3 >"$tree/sub/new"
back_up Incremental third

restore "select current all done"
expect_state third "the newest state"
restore "select all done before=\"$date\""
expect_state first "the state before a date"
restore "jobid=1,2 all done"
expect_state second "the state at a job"

restore "select" "cd $tree" "mark empty \"a[1] 'x' \\ *\" c*" "done"
[[ $(cd "$back" && find . -mindepth 1 | sort | tr '\n' ' ') == "./a[1] 'x' \\ * ./changes ./empty " ]] ||
    fail "the tree restored other files than those that were marked"

for name in big sub/link; do # one of them is a link to the other
    restore select "cd $tree" "mark ${name%/*}" "done"
    cmp "$tree/big" "$back/$name" || fail "$name by the tree"
    restore "file=\"$tree/changes\" file=$tree/$name"
    [[ $(<"$back/changes") == 333 ]] && cmp "$tree/big" "$back/$name" || fail "$name by its name"
done
! grep "The folder .* was missing" "$dir/log/director.log" || fail "warnings about the folders of a restore elsewhere"
restore "file=$tree/goes before=\"$date\""
[[ $(<"$back/goes") == 1 ]] || fail "a deleted file"

# The data of a file with several names lie under one of them in the backup. Where that name has another file by now, this
# one stays as it is when only the other names are restored.
names=(one two three)
mkdir "$tree"/{one,two,three}
echo together >"$tree/one/letter"
ln "$tree/one/letter" "$tree/two/letter"
ln "$tree/one/letter" "$tree/three/letter"
backup Full
for kept in "${names[@]}"; do
    lost=($(printf '%s\n' "${names[@]}" | grep -v "$kept"))
    echo later >"$tree/$kept/new"
    mv "$tree/$kept/new" "$tree/$kept/letter"
    for way in tree names; do
        rm -r "$tree/${lost[0]}" "$tree/${lost[1]}"
        if [[ $way == tree ]]; then
            id=$(start_job "restore client=$client select current where=/ yes" "cd $tree" "mark ${lost[*]} $kept" \
                "unmark $kept" done)
        else
            id=$(start_job "restore client=$client file=$tree/${lost[0]}/letter file=$tree/${lost[1]}/letter where=/ yes")
        fi
        expect_ok "$id" "the restore of two of three names, by $way"
        [[ $way == tree ]] || grep -q "JobId $id: Warning: The folder $tree/${lost[0]} was missing, .* mode 744 now" \
            "$dir/log/director.log" || fail "the log doesn't say that the folder's rights are a guess"
        [[ $(<"$tree/$kept/letter") == later ]] || fail "$kept/letter was overwritten, which nobody has chosen ($way)"
        [[ $(<"$tree/${lost[0]}/letter") == together && $tree/${lost[0]}/letter -ef $tree/${lost[1]}/letter ]] ||
            fail "the names ${lost[*]} aren't one file again ($way)"
    done
    ln -f "$tree/${lost[0]}/letter" "$tree/$kept/letter"
done

# By a bootstrap file everything comes that the backups hold, the oldest first: names that have changed their kind since are
# what they were last.
mkdir -p "$tree"/{target,folder}
ln -s target "$tree/link"
echo target >"$tree/target/conf"
echo file >"$tree/file"
echo old >"$tree/folder/old"
backup Full
full=$jobid
rm -r "$tree"/{link,file,folder}
mkdir "$tree"/{link,file}
echo link >"$tree/link/conf"
echo in >"$tree/file/in"
echo folder >"$tree/folder"
let_changes_age
backup Incremental
cp -a "$tree" "$work/changed"
expect_ok "$(start_plugin_restore "$full,$jobid" "" "$work/by_bootstrap")" "the restore by a bootstrap file"
diff -r --no-dereference "$work/changed" "$work/by_bootstrap$tree" || fail "the restore by a bootstrap file isn't the newest state"
