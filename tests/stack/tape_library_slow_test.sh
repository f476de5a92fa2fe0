#!/usr/bin/env bash
# A tape library with two drives and nine slots: its tapes are labelled by their barcodes, two jobs at once fill several of
# them, also when the next one is away and another one blank, and single files come back, also after somebody has put the
# tapes into other slots. A daemon killed in the middle of a block costs its own job and nothing else, and a changer that hangs
# costs nobody else anything.
source "$(dirname "$0")/functions.sh"
library=$work/library
mkdir -p "$library"/{told,slots/{1..9}}
for i in {1..8}; do : >"$library/slots/$i/TAPE0$i"; done

drives=$(for i in 0 1; do
    echo "Device { Name = drive$i; Media Type = Tape; Device Type = vtape; Archive Device = \"$library/drive$i\"; Drive Index = $i
  Autochanger = yes; Always Open = no; Automatic Mount = yes; Label Media = no; Removable Media = yes; Maximum Open Wait = 5
  Maximum File Size = 1 MB; Maximum Concurrent Jobs = 1 }"
done)
cat >"$dir/etc/more-storage.conf" <<CONF
$drives
Autochanger { Name = library; Device = drive0, drive1; Changer Device = "$library"
  Changer Command = "$top/tests/support/changer %c %o %S %a %d" }
CONF
start_system
password=$(sed -n 's/^Storage .*Password = "\([^"]*\)".*/\1/p' "$dir/etc/director.conf")
cat >"$dir/etc/more-director.conf" <<CONF
Storage { Name = library; Address = 127.0.0.1; SD Port = $storage_port; Password = "$password"; Media Type = Tape
  Device = library; Autochanger = yes; Maximum Concurrent Jobs = 10 }
Pool { Name = Copies; Pool Type = Backup; Storage = library }
Job { Name = Copy; Type = Copy; Agent Type = file_system; Selection Type = PoolUncopiedJobs; Pool = Tapes; Client = client
  FileSet = Listed; Messages = Standard }
Pool { Name = Tapes; Pool Type = Backup; Storage = library; Next Pool = Copies; Recycle = no; Auto Prune = no; Maximum Volume Bytes = 3 MB }
Job { Name = LastTape; Type = Backup; Agent Type = file_system; Client = client; FileSet = Listed; Storage = library; Pool = Tapes
  Messages = Standard; Priority = 20; Rerun Failed Levels = yes }
$(for name in Fast Slow; do
    echo "Job { Name = ${name}Tape; Type = Backup; Agent Type = file_system; Client = client; FileSet = Listed; Storage = library
  Pool = Tapes; Messages = Standard; Maximum Concurrent Jobs = 10; Allow Duplicate Jobs = yes"
    [[ $name == Fast ]] && echo "  Client Run Before Job = \"$work/gate\"" || echo "  Maximum Bandwidth = 200 kb/s"
    echo "}"
done)
CONF
printf '#!/bin/sh\necho >>%s\nwhile [ ! -e %s ]; do sleep 0.1; done\n' "$work/waiting" "$work/open" >"$work/gate"
chmod +x "$work/gate"
kill -HUP "$(<"$dir/director.pid")"
knows_library() { [[ $(console "show storage") == *library* ]]; }
wait_until 60 "the director's new configuration" knows_library

random_files "$tree" 300 40
head -c 2500000 /dev/urandom >"$tree/large"
entries "$tree" >"$work/saved"

answer=$(console "label barcodes storage=library pool=Tapes drive=0" yes)
(($(grep -c 'successfully created' <<<"$answer") == 8)) || fail "label barcodes: $answer"

# Somebody has carried the next tape away, and the one behind it is blank. No job fails for that.
mv "$library/slots/1/TAPE01" "$work/"
cp "$library/slots/2/TAPE02" "$work/"
: >"$library/slots/2/TAPE02"

# Two jobs over two drives, and more than one tape each. None begins before both have a drive.
fast=()
for i in 1 2; do fast+=("$(start_job "run job=FastTape level=Full yes")"); done
both_wait() { (($(wc -l <"$work/waiting") == 2)); }
wait_until 60 "two jobs with a drive each" both_wait
touch "$work/open"
for id in "${fast[@]}"; do
    status=$(end_of_job "$id")
    [[ $status == [TW] ]] || fail "a backup to tape (JobId $id) ended with '$status'"
done
[[ $(catalog "SELECT VolumeName FROM Media WHERE InChanger=0 AND Slot=1") == TAPE01 ]] || fail "the catalog still has TAPE01 in its slot"
[[ $(catalog "SELECT VolStatus,InChanger,VolErrors FROM Media WHERE VolumeName='TAPE02'") == $'Append\t1\t0' ]] || fail "the catalog blames TAPE02"
grep -q 'the label of the tape in slot 2, Volume "TAPE02"' "$dir/log/director.log" || fail "no job names the blank tape"
mv "$work/TAPE01" "$library/slots/1/"
mv "$work/TAPE02" "$library/slots/2/"
console "update slots storage=library drive=0" >/dev/null
used=$(console "list volumes pool=Tapes" | grep -c "TAPE.*Full" || true)
((used >= 2)) || fail "the tapes didn't fill up: $(console "list volumes pool=Tapes")"
grep -q '^load . 1$' "$library/log" || fail "one drive did all the work: $(<"$library/log")"
for id in "${fast[@]}"; do
    restore "jobid=$id"
    expect_same "$work/saved" "$restored$tree" "JobId $id"
done

# Two restores over several tapes have the drives while the hand is slow to take a tape out, and a backup waits for them.
echo hang >"$library/told/unload"
before=$(wc -l <"$library/log")
readers=()
for id in "${fast[@]}"; do
    mkdir "$work/reader$id"
    readers+=("$(start_job "restore client=client where=$work/reader$id jobid=$id all done yes")")
done
hold_both_drives() {
    grep -q "JobId ${readers[0]}: Using Device" "$dir/log/director.log" &&
        grep -q "JobId ${readers[1]}: Using Device" "$dir/log/director.log" &&
        [[ $(tail -n +"$((before + 1))" "$library/log") == *unload* ]]
}
wait_until 60 "two restores, and a tape that is read to its end" hold_both_drives
mkdir "$work/late"
cp "$tree/299" "$work/late/"
echo "$work/late" >"$fileset_list"
late=$(start_job "run job=FastTape level=Full yes")
waits_for_drive() { [[ $(console "status storage=library") == *"JobId=$late "*" is busy reading."* ]]; }
wait_until 60 "a backup that leaves the drives to the restores" waits_for_drive
rm "$library/told/unload"
for id in "${readers[@]}"; do expect_ok "$id" "a restore beside a backup"; done
for id in "${fast[@]}"; do expect_same "$work/saved" "$work/reader$id$tree" "JobId $id beside a backup"; done
expect_ok "$late" "the backup after the restores"

# A copy without a tape holds both drives, until a backup has waited for one, or for the copy's end.
asks_for_tape() { # JOBID: of the half that writes
    grep "JobId $1: .* is waiting. Cannot find any appendable volumes" "$dir/log/director.log"
}
copy=$(start_job "run job=Copy jobid=${fast[0]} yes")
wait_until 60 "a copy that has no tape" asks_for_tape $((copy + 1))
held_up=("$(start_job "run job=FastTape level=Full yes")" "$(start_job "run job=LastTape level=Full yes")")
for id in "${held_up[@]}"; do expect_ok "$id" "a backup beside a copy that has no tape"; done
[[ $(end_of_job "$copy") == A ]] || fail "the copy that has no tape wasn't cancelled"
grep -qE "JobId $copy: .*JobId (${held_up[0]}|${held_up[1]}) can't run while this job waits" "$dir/log/director.log" ||
    fail "no word of why the copy was cancelled"

# A virtual full that comes to nothing doesn't make the next backup a Full.
let_changes_age # one that began in the second of the last backup wouldn't count
consolidation=$(start_job "run job=LastTape level=VirtualFull yes")
wait_until 60 "a virtual full that has no tape" asks_for_tape "$consolidation"
console "cancel jobid=$consolidation" >/dev/null
[[ $(end_of_job "$consolidation") == A ]] || fail "the virtual full wasn't cancelled"
next=$(start_job "run job=LastTape level=Incremental yes")
expect_ok "$next" "the backup after a virtual full that was cancelled"
[[ $(catalog "SELECT Level FROM Job WHERE JobId=$next") == I ]] || fail "a cancelled virtual full has made an Incremental a Full"
echo "$tree" >"$fileset_list"
restore "jobid=$late"
cmp "$tree/299" "$restored$work/late/299" || fail "what was saved after the restores came back otherwise"

# Nobody needs the drives: the copy goes on when its tape comes.
copy=$(start_job "run job=Copy jobid=$late yes")
wait_until 60 "a copy that has no tape yet" asks_for_tape $((copy + 1))
console "update volume=TAPE08 pool=Copies" >/dev/null
for drive in 0 1; do console "mount storage=library drive=$drive" >/dev/null; done
expect_ok "$copy" "a copy from one drive to the other"

# Somebody turns the magazine: every tape lies in another slot.
mkdir "$work/turned"
mv "$library"/slots/*/TAPE* "$work/turned"
for i in {1..8}; do mv "$work/turned/TAPE0$i" "$library/slots/$((i + 1))/"; done
answer=$(console "update slots storage=library drive=0")
(($(grep -c 'updated to reference slot' <<<"$answer") == 8)) || fail "update slots: $answer"
restore_files() { # FILE ...: from the catalog's newest backup
    restored=$(mktemp -d "$work/restored.XXXXXX")
    local id
    id=$(start_job "restore client=client where=$restored $(printf "file=$tree/%s " "$@") all done yes")
    expect_ok "$id" "the restore of $*"
    for file in "$@"; do cmp "$tree/$file" "$restored$tree/$file" || fail "$file came back otherwise"; done
    (($(find "$restored" -type f | wc -l) == $#)) || fail "more than the files $* came back"
}
restore_files 17 large 299

# The tapes that aren't full lie in the safe: one drive waits for them, and the other one restores.
catalog "UPDATE Media SET VolStatus='Used' WHERE VolStatus='Append' AND MediaId IN (SELECT MediaId FROM JobMedia WHERE JobId=${fast[0]})"
safe=()
for tape in $(catalog "SELECT VolumeName FROM Media WHERE VolStatus='Append'"); do
    safe+=("$(ls "$library"/slots/*/"$tape")")
    mv "${safe[-1]}" "$work/"
done
console "update slots storage=library drive=0" >/dev/null
echo "$work/late" >"$fileset_list"
held_up=()
for i in 1 2; do held_up+=("$(start_job "run job=FastTape level=Full yes")"); done
wait_until 60 "a backup that asks for its tape" grep -E "JobId (${held_up[0]}|${held_up[1]}): Please mount append Volume" "$dir/log/director.log"
restore "jobid=${fast[0]}"
expect_same "$work/saved" "$restored$tree" "JobId ${fast[0]} beside backups that wait for a tape"
for path in "${safe[@]}"; do mv "$work/${path##*/}" "$path"; done
console "update slots storage=library drive=0" >/dev/null
for drive in 0 1; do console "mount storage=library slot=0 drive=$drive" >/dev/null; done
for id in "${held_up[@]}"; do expect_ok "$id" "a backup whose tape was in the safe"; done
catalog "UPDATE Media SET VolStatus='Append' WHERE VolStatus='Used'"
echo "$tree" >"$fileset_list"

# Killed while it writes: the next job writes behind the last whole block.
slow=$(start_job "run job=SlowTape level=Full yes")
is_writing() { [[ $(console "status storage=library" | grep -E 'Files=[0-9,]+ Bytes=[1-9],[0-9]{3},[0-9]{3} ') ]]; }
wait_until 60 "a job that writes" is_writing
kill_daemon storage
tape=$(ls "$library"/drive[01])
# It may have been in the middle of a block, but that can't be counted on.
truncate -s -1000 "$tape"
start_daemon storage
[[ $(end_of_job "$slow") == [Ef] ]] || fail "JobId $slow was cut and ended well"
console "update volume=TAPE08 pool=Tapes" >/dev/null # the others may be full
last=$(start_job "run job=FastTape level=Full yes")
expect_ok "$last" "the backup behind the cut one"
for id in "${fast[@]}" "$last"; do
    restore "jobid=$id"
    expect_same "$work/saved" "$restored$tree" "JobId $id after the daemon was killed"
done

# The changer hangs already when the daemon starts. Nobody but the library's jobs waits for it.
echo hang >"$library/told/loaded"
kill_daemon storage
start_daemon storage
stuck=$(start_job "run job=FastTape level=Full yes")
backup Full
answer=$(console "status storage=$storage")
grep -q drive0 <<<"$answer" || fail "no status while the changer hangs: $answer"
answer=$(console "cancel jobid=$stuck")
grep -q "marked to be canceled" <<<"$answer" || fail "no cancel while the changer hangs: $answer"
[[ -e $library/told/loaded ]] && rm "$library/told/loaded"
[[ $(end_of_job "$stuck") == A ]] || fail "the cancelled job didn't end as one"
restore_files 3
