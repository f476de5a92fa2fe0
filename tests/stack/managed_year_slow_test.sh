#!/usr/bin/env bash
# A year with a tape library, by requests alone: each level goes to its pool, so the month's Fulls outlive the tapes of the
# days between, which are written over and over. One of those goes off-site half full, and the library goes on with the others.
# What was saved first comes back at the end, with its access rights, and so does a copy from tape to tape.
source "$(dirname "$0")/functions.sh"
source "$(dirname "$0")/managed_functions.sh"

# Days are those of the daemons' clock. A file's times are the machine's, so the policy compares with the catalog.
set_day() { perl -e 'print pack "q", 86400e9 * shift' "$1" 1<>"$work/clock"; }
set_day 0
STACK_ENV_director="LD_PRELOAD=$build/tests/preload/jumping_clock.so CLOCK_AHEAD=$work/clock"
export STACK_ENV_director STACK_ENV_client=$STACK_ENV_director STACK_ENV_storage=$STACK_ENV_director
start_managed_system

library=$work/library
mkdir -p "$library"/{told,slots/{1..7}}
for i in {1..6}; do : >"$library/slots/$i/TAPE$i"; done
{
    for i in 0 1; do
        echo "Device { Name = drive$i; Media Type = Tape; Device Type = vtape; Archive Device = \"$library/drive$i\"; Drive Index = $i
          Autochanger = yes; Always Open = no; Automatic Mount = yes; Label Media = no; Removable Media = yes; Maximum Concurrent Jobs = 1 }"
    done
    echo "Autochanger { Name = library; Device = drive0, drive1; Changer Device = \"$library\"
      Changer Command = \"$top/tests/support/changer %c %o %S %a %d\" }"
} >>"$dir/etc/dozuzedevice.conf"
kill_daemon storage
start_daemon storage

tape_request() { # POOL SLOT
    with "$(volume_request "$1" "$(ls "$library/slots/$2")")" storageunit='"library"' slot="$2" mediatype=1
}
answers 0 "a library" "$(with "$(unit_request library 127.0.0.1 library)" mediatype='"Tape"' autochanger=1 maximumconcurrentjobs=1)"
answers 0 "the pool of a fortnight" "$(with "$(pool_request Add fortnight 14)" maximumvolumejobs=2)"
answers 0 "the pool of a year" "$(pool_request Add year 365)"
answers 0 "the pool of copies" "$(with "$(pool_request Add vault 365)" pooltype='"Copy"' storage='"library"')"
for slot in 1 2 3; do answers 0 "a tape for days" "$(tape_request fortnight $slot)"; done
answers 0 "a tape for months" "$(tape_request year 4)"
answers 0 "a tape for copies" "$(tape_request vault 5)"

random_files "$tree" 5 3000
truncate -s 300M "$tree/thin"
rights() { (cd "$1" && getfacl -R -p -n . && getfattr -R -h -d -m - . | sort); }
setfacl -m u:nobody:r "$tree/1" && setfattr -n user.note -v "a file" "$tree/2" || exit 77 # not on this file system
entries "$tree" >"$work/first"
rights "$tree" >"$work/rights"
answers 0 "a policy" "$(with "$(policy_request Add nightly pool "$tree")" storageunit='"library"' accurate=1 sparse=1 \
    fullbackuppool='"year"' diffbackuppool='"year"' incbackuppool='"fortnight"')"

runs() { # WHAT REQUEST: its job, and that it starts, end well
    local last
    last=$(catalog "SELECT IFNULL(MAX(JobId), 0) FROM Job")
    answers 0 "$1" "$2"
    has_ended() { [[ $(catalog "SELECT COUNT(*) > 0 AND MIN(JobStatus='T') FROM Job WHERE JobId > $last") == 1 ]]; }
    wait_until 60 "the good end of $1" has_ended
}
save() { runs "a backup of level $1 on day $day" "RunBackupPolicyReq { backuppolicyname: \"nightly\" level: $1 }"; }
copy_request="AddCopyPolicyReq { copypolicy { copypolicyid: 0 userid: 1 name: \"copies\" enabled: 1 type: 99 selectiontype: \"Job\"
    selectionpattern: \"nightly\" poolid: 0 pool: \"year\" nextpoolid: 0 nextpool: \"vault\" runmod: 0 schedule: \"\" storageunitid: 0
    storageunit: \"library\" maxruntime: 0 priority: 10 rescheduletimes: 0 rescheduleinterval: 0 createtime: \"\" externoption: \"\" } }"
answers 0 "a policy for copies" "$copy_request"

day=0
save 70
runs "a copy from tape to tape" 'RunCopyPolicyReq { copypolicyname: "copies" level: 70 }'
save 73
away=$(catalog "SELECT CONCAT(Slot, ' ', VolumeName) FROM Media WHERE VolJobs=1 AND PoolId=(SELECT PoolId FROM Pool WHERE Name='fortnight')")
wait_until 60 "the tape's way back" test -e "$library/slots/${away/ //}"
rm "$library/slots/${away/ //}"
mv "$library/slots/6/TAPE6" "$library/slots/${away% *}/"
answers 0 "a tape in its place" "$(tape_request fortnight "${away% *}")"

set_day $((day += 1))
save 68
for ((month = 1; month < 12; month++)); do
    for level in 73 73 70; do # the last one a month after the first
        set_day $((day += level == 70 ? 28 : 1))
        date +%N >>"$tree/3" # its times may be those of the last change
        save $level
    done
done

pools=$(catalog "SELECT DISTINCT Level, Pool.Name FROM Job JOIN Pool USING (PoolId) WHERE Type='B' ORDER BY Level" | xargs)
[[ $pools == "D year F year I fortnight" ]] || fail "the levels lie in other pools: $pools"
(($(catalog "SELECT COUNT(*) FROM Job WHERE Level='F' AND Type='B'") == 12)) || fail "a month's Full is gone"
(($(catalog "SELECT MIN(RecycleCount) FROM Media WHERE InChanger=1 AND VolumeName IN ('TAPE1', 'TAPE2', 'TAPE3', 'TAPE6')") > 1)) ||
    fail "not every tape for days went round: $(catalog "SELECT VolumeName, RecycleCount FROM Media")"
for type in B C; do
    runs "the restore of the first Full, type $type" "RestoreReq { jobid: $(catalog "SELECT MIN(JobId) FROM Job WHERE Type='$type'")
        resname: \"back\" srcclient: \"host\" desclient: \"host\" where: \"$work/$type\" replace: \"always\" before_script: \"\"
        after_script: \"\" unit_name: \"library\" restore_option: \"\" restoreinfo: \"*\" }"
    expect_same "$work/first" "$work/$type$tree" "the first Full, type $type,"
    diff "$work/rights" <(rights "$work/$type$tree") >&2 || fail "its rights differ"
    (($(du -sm "$work/$type" | cut -f 1) < 100)) || fail "a file of holes takes room"
done
