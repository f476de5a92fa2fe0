#!/usr/bin/env bash
# A backup in the middle goes, on every road: the next one is a Full, so that what only that backup held comes back.
# Between two Fulls on the volumes of the pool Going stands an older one that stays, on which the next Incremental could
# build as if nothing had happened.
source "$(dirname "$0")/functions.sh"
cat >"$dir/etc/more-director.conf" <<'CONF'
Pool { Name = Going; Pool Type = Backup; Label Format = Going-; Storage = storage; Maximum Volume Jobs = 1; Recycle = yes
  Auto Prune = yes; Volume Retention = 1 second }
Pool { Name = Single; Pool Type = Backup; Label Format = Single-; Storage = storage; Maximum Volume Jobs = 1; Maximum Volumes = 1
  Recycle = yes; Auto Prune = yes; Volume Retention = 1 second }
FileSet { Name = Clone; Include { File = /etc/hostname } }
Job { Name = Clone; Type = Backup; Agent Type = file_system; Client = client; FileSet = Clone; Pool = Default; Messages = Standard }
Job { Name = Cloning; Type = Backup; Level = Incremental; Agent Type = file_system; Client = client; FileSet = Listed; Pool = Default
  Messages = Standard; Accurate = yes; Run = "Clone level=%l" }
CONF
start_system

catalog_says() { [[ $(catalog "$1") == 1 ]]; }

changes=0
change() { # each backup alone holds one file
    changes=$((changes + 1))
    echo "$changes" >"$tree/file $changes"
    echo "$changes" >"$tree/changes"
}

expect_level() { # LETTER WHAT
    [[ $(catalog "SELECT Level FROM Job WHERE JobId=$jobid") == "$1" ]] || fail "$2: the next backup isn't '$1'"
}

expect_newest() { # WHAT
    entries "$tree" >"$work/state"
    restore "fileset=Listed select current"
    expect_same "$work/state" "$restored$tree" "$1"
    rm -rf "$restored"
}

# Sets $going, which will go, and $volume, where it lies: a Full, an Incremental and a Differential can be told by LEVEL.
make_chain() { # LEVEL POOL
    change; backup Incremental
    change; backup "$1" "pool=$2"
    going=$jobid
    volume=$(catalog "SELECT VolumeName FROM JobMedia JOIN Media USING (MediaId) WHERE JobId=$going LIMIT 1")
    change; backup Incremental
    expect_level I "nothing has gone"
}

expect_full() { # LEVEL WHAT
    [[ -z $(catalog "SELECT 1 FROM Job WHERE JobId=$going") ]] || fail "$2: job $going is still there"
    change; backup "$1"
    expect_level F "$2"
    expect_newest "$2"
    change; backup Incremental
    expect_level I "$2, after the new Full"
}

change; backup Full

make_chain Full Going
console "purge volume=$volume" >/dev/null
jobid=$(start_job "run job=$job level=VirtualFull nextpool=Default yes")
[[ $(end_of_job "$jobid") == [Ef] ]] || fail "a virtual Full was made of backups with a gap"
grep -q "a virtual Full would lack their files" "$dir/log/director.log" || fail "the virtual Full doesn't say why it failed"
expect_full Incremental "a purged volume"

make_chain Full Going
console "delete volume=$volume yes" >/dev/null
expect_full Differential "a deleted volume"

make_chain Incremental Default
console "delete jobid=$going yes" >/dev/null
expect_full Incremental "a deleted Incremental"

make_chain Differential Default
console "delete jobid=$going yes" >/dev/null
expect_full Incremental "a deleted Differential"

make_chain Full Going
wait_until 60 "the end of the volume's retention" catalog_says \
    "SELECT UNIX_TIMESTAMP() > JobTDate + 2 FROM Job WHERE JobId=$going" # of jobs in one second the later ones are dated on
catalog "UPDATE Media SET VolStatus='Used' WHERE VolumeName='$volume'"
console "prune volume=$volume yes" >/dev/null
expect_full Incremental "a pruned volume"

# The next backup is given the volume of the Full, and is a Full itself, also when it has clones.
job=Cloning
make_chain Full Single
wait_until 60 "the end of the volume's retention" catalog_says \
    "SELECT UNIX_TIMESTAMP() > JobTDate + 2 FROM Job WHERE JobId=$going"
change
jobid=$(start_job "run job=$job level=Incremental pool=Single yes")
expect_ok "$jobid" "the backup that took its own Full's volume"
expect_level F "a recycled volume"
expect_newest "a recycled volume"
job=Backup

make_chain Full Going
console "delete pool=Going" yes >/dev/null
expect_full Incremental "a deleted pool"

# Old chains may go as a whole.
old=$(catalog "SELECT GROUP_CONCAT(JobId) FROM Job WHERE Type='B' AND JobId<(SELECT MAX(JobId) FROM Job WHERE Level='F' AND Type='B')")
console "delete jobid=$old yes" >/dev/null
change; backup Incremental
expect_level I "old backups have gone"
expect_newest "the state without old backups"
