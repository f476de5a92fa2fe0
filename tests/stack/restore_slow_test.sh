#!/usr/bin/env bash
# Restores by the console, compared byte for byte with what the folder was at the time: after a Full and Incrementals, by
# tree, by name, by date and by job, with hard links, deleted files and names that need care.
set -uo pipefail
work=$(mktemp -d)
stack=$work/stack
trap 'tests/stack/down "$stack"; rm -rf "$work"' EXIT
tests/stack/up "$stack" || exit 1
failed=0
fail() { printf '%s\n' "$1"; failed=1; }

console() { timeout 100 "$BUILD_DIR/tests/tools/console" "$stack" "$@"; }

back_up() { # LEVEL STATE: keeps a copy of the folder as it is now
    console "run job=Backup level=$1 accurate=yes yes" wait >>"$work/log"
    cp -a "$work/data" "$work/$2"
}

# Restores with these arguments and answers; the result is in $back.
restore() {
    to="$work/to a\\b'$((++count))"
    back=$to$work/data
    local line="restore client=client $1 where=\"$to\" yes"
    shift
    console "$line" "$@" wait messages >"$work/shown" 2>&1
    cp "$work/shown" "$work/shown$count";     grep -q "termination status: Restore OK" "$work/shown" || { fail "no restore: $line"; cat "$work/shown"; }
}
count=0

same() { # STATE WHAT
    diff -r --no-dereference "$work/$1" "$back" || fail "$2: not what was saved"
    [[ $back/big -ef $back/sub/link ]] || fail "$2: the hard link is a file of its own"
}

mkdir -p "$work/data/sub" "$work/data/empty"
echo "$work/data" >"$stack/fileset.list"
head -c 3000000 /dev/urandom >"$work/data/big"
ln "$work/data/big" "$work/data/sub/link"
ln -s big "$work/data/soft"
echo 1 >"$work/data/changes"
echo 1 >"$work/data/goes"
echo 1 >"$work/data/a[1] 'x' \\ *"
back_up Full first
sleep 1
date=$(date "+%F %T") # nothing of the next state began before
sleep 1
echo 22 >"$work/data/changes"
rm "$work/data/goes"
back_up Incremental second
echo 333 >"$work/data/changes"
echo 3 >"$work/data/sub/new"
back_up Incremental third

restore "select current all done"
same third "the newest state"
restore "select all done before=\"$date\""
same first "the state before a date"
restore "jobid=1,2 all done"
same second "the state at a job"

restore "select" "cd $work/data" "mark empty \"a[1] 'x' \\ *\" c*" "done"
[[ $(cd "$back" && find . -mindepth 1 | sort | tr '\n' ' ') == "./a[1] 'x' \\ * ./changes ./empty " ]] ||
    fail "the tree restored other files than those that were marked"

for name in big sub/link; do # one of them is a link to the other
    restore select "cd $work/data" "mark ${name%/*}" "done"
    cmp "$work/data/big" "$back/$name" || fail "$name by the tree"
    restore "file=\"$work/data/changes\" file=$work/data/$name"
    [[ $(<"$back/changes") == 333 ]] && cmp "$work/data/big" "$back/$name" || fail "$name by its name"
done
restore "file=$work/data/goes before=\"$date\""
[[ $(<"$back/goes") == 1 ]] || fail "a deleted file"
exit "$failed"
