#!/usr/bin/env bash
# The disk of the volumes fills up in the middle of a block: the job fails and says so, what was finished before is whole,
# and when there is room again the next job succeeds, on a volume that had got nothing but its label.
if [[ ! ${OWN_MOUNTS:-} ]]; then
    # A small disk that no other process sees, and that goes with this test
    own=(unshare --mount)
    ((EUID == 0)) || own+=(--map-root-user)
    "${own[@]}" mount -t tmpfs none /mnt 2>/dev/null || { echo "skipped: mounting isn't allowed here"; exit 77; }
    OWN_MOUNTS=1 exec "${own[@]}" bash "$0"
fi
source "$(dirname "$0")/functions.sh"
mkdir -p "$dir/volumes"
mount -t tmpfs -o size=40m none "$dir/volumes"
trap 'status=$?; set +e; umount --lazy "$dir/volumes"; (exit $status); finish' EXIT
start_system

random_files "$tree" 300 20
head -c 5000000 /dev/urandom >"$tree/large"
entries "$tree" >"$work/saved"

backup Full
whole=$jobid
# Room for two blocks, a part of the third one, and the labels of the volumes that are tried next
free=$(($(stat -f -c '%a * %S' "$dir/volumes")))
fallocate -l $((free - 2 * 516096 - 60000)) "$dir/volumes/other"
jobid=$(start_job "run job=$job level=Full yes")
status=$(end_of_job "$jobid")
[[ $status == [Ef] ]] || fail "JobId $jobid ended with '$status' on a full disk"
grep -q 'End of Volume "Volume-0001" .* Write of 516096 bytes got [1-9]' "$dir/log/director.log" ||
    fail "the disk wasn't full in the middle of a block"
(($(grep -c "JobId $jobid: Warning: The disk of device .* is full" "$dir/log/storage.log") == 1)) &&
    grep -q "JobId $jobid: Fatal error: Catastrophic error.* ERR=No space left on device\$" "$dir/log/storage.log" ||
    fail "no clean lines say that the disk is full"

count=$(catalog "SELECT COUNT(*) FROM Media")
rm "$dir/volumes/other"
backup Full
[[ $(catalog "SELECT COUNT(*) FROM Media") == "$count" ]] || fail "the empty volumes of the full disk aren't used again"
"$top/tests/tools/read_volume" "$volumes"/* >"$work/read" || fail "the volumes don't hold to their format"
for id in "$whole" "$jobid"; do
    restore "jobid=$id"
    expect_same "$work/saved" "$restored$tree" "JobId $id"
done
