#!/usr/bin/env bash
# A tree that changes between a Full, Incrementals and a Differential comes back as it was at each of them, also when the
# jobs follow each other as fast as they can.
source "$(dirname "$0")/functions.sh"
start_system

expect_missing() { # JOBID NAMES
    [[ $(end_of_job "$1") == E ]] || fail "a restore that lacks $2 doesn't end in error"
    grep -qF "JobId $1: Error: $2" "$dir/log/director.log" || fail "the restore $1 doesn't say: $2"
}

mkdir -p "$tree"/{deep/er/still,locked,"blank in name"}
printf 'one\n' >"$tree/changes"
printf 'same\n' >"$tree/stays"
: >"$tree/empty"
printf 'x' >"$tree/"$'odd \xff\xfe name\n"quoted" %s \\'
printf 'hidden' >"$tree/deep/er/still/.hidden"
head -c 3000000 /dev/urandom >"$tree/deep/random"
head -c 700000 /dev/zero >"$tree/deep/zeros"
truncate -s 20M "$tree/deep/holes"
printf 'data after a hole' | dd of="$tree/deep/holes" bs=1 seek=7000000 conv=notrunc status=none
ln "$tree/stays" "$tree/deep/second name"
ln -s ../stays "$tree/deep/link"
ln -s nowhere "$tree/dangling"
ln -s deep "$tree/link to folder"
mkfifo "$tree/pipe"
printf 'inside' >"$tree/locked/file"
touch -d '2001-02-03 04:05:06.789' "$tree/locked/file" "$tree/empty"
chown 1234:5678 "$tree/changes" "$tree/pipe"
chmod 4755 "$tree/stays"
chmod 0555 "$tree/locked"
touch -d '1999-12-31 23:59:59' "$tree/locked" "$tree/blank in name"

backup Full
entries "$tree" >"$work/full"
full=$jobid

printf 'two\n' >"$tree/changes"
printf 'new\n' >"$tree/deep/new"
backup Incremental
entries "$tree" >"$work/first"
first=$jobid

printf 'three\n' >"$tree/changes"
mkdir "$tree/later"
ln "$tree/deep/new" "$tree/later/newer"
backup Incremental
entries "$tree" >"$work/second"
second=$jobid

printf 'four\n' >"$tree/changes"
backup Differential
entries "$tree" >"$work/differential"

restore "select current"
expect_same "$work/differential" "$restored$tree" "the newest state"
restore "jobid=$full"
expect_same "$work/full" "$restored$tree" "the Full"
restore "jobid=$full,$first"
expect_same "$work/first" "$restored$tree" "the state after the first Incremental"
restore "jobid=$full,$first,$second"
expect_same "$work/second" "$restored$tree" "the state after the second Incremental"

# What was asked for and can't come is an error that names it, whether no backup has it or no range of a volume.
target=$work/partly
expect_missing "$(start_job "restore client=$client where=$target file=$tree/changes file=$tree/none yes")" \
    "1 of the files that were to be restored are missing: $tree/none"
[[ $(<"$target$tree/changes") == four ]] || fail "the file beside a missing one didn't come"
catalog "UPDATE JobMedia SET FirstIndex=2 WHERE JobId=$full"
first_file=$(catalog "SELECT CONCAT(Path,Name) FROM File JOIN Path USING (PathId) JOIN Filename USING (FilenameId)
    WHERE JobId=$full AND FileIndex=1")
expect_missing "$(start_job "restore client=$client where=$target jobid=$full all done yes")" \
    "1 of the files that were to be restored are missing: $first_file"
