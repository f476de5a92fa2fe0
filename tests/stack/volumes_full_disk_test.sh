#!/usr/bin/env bash
# The disk of the volumes fills up in the middle of a block: the job fails and says so, what was finished before is whole,
# and when there is room again the next job succeeds.
if [[ ! ${OWN_MOUNTS:-} ]]; then
    # A small disk that no other process sees, and that goes with this test
    own=(unshare --mount)
    ((EUID == 0)) || own+=(--map-root-user)
    "${own[@]}" mount -t tmpfs none /mnt 2>/dev/null || { echo "skipped: mounting isn't allowed here"; exit 77; }
    OWN_MOUNTS=1 exec "${own[@]}" bash "$0"
fi
source "$(dirname "$0")/functions.sh"
mkdir -p "$dir/volumes"
mount -t tmpfs -o size=20m none "$dir/volumes"
trap 'status=$?; set +e; umount --lazy "$dir/volumes"; (exit $status); finish' EXIT
start_system

for ((i = 0; i < 300; i++)); do head -c $((i * 20)) /dev/urandom >"$tree/$i"; done
head -c 5000000 /dev/urandom >"$tree/large"
entries "$tree" >"$work/saved"

whole=()
for ((tries = 0; tries < 6; tries++)); do
    jobid=$(start_job "run job=$job level=Full yes")
    status=$(end_of_job "$jobid")
    [[ $status == T ]] || break
    whole+=("$jobid")
done
[[ $status == [Ef] ]] && ((${#whole[@]} == 3)) || fail "JobId $jobid ended with '$status' on a full disk"
grep -q 'End of Volume "Volume-0001" .* Write of 516096 bytes got [1-9]' "$dir/log/director.log" ||
    fail "the disk wasn't full in the middle of a block"

mount -o remount,size=40m "$dir/volumes"
backup Full
"$top/tests/tools/read_volume" "$volumes"/* >"$work/read" || fail "the volumes don't hold to their format"
for id in "${whole[@]}" "$jobid"; do
    restore "jobid=$id"
    expect_same "$work/saved" "$restored$tree" "JobId $id"
done
