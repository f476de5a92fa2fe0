#!/usr/bin/env bash
# An Oracle instance, played by a stand-in for rman, saved by a job and a clone of it: each piece comes back from the one
# that has it. What breaks in any of them breaks the whole backup: nothing is left behind, no archived log is deleted, and the
# next backup saves everything. So it does when the catalog has lost what it would build on.
source "$(dirname "$0")/functions.sh"
[[ -x $build/tests/standin/rman ]] || exit 77
home=$work/oracle
database=$home/oradata/ORCL
password="p&w'\\\`id\`;x"
mkdir -p "$home"/{bin,lib} "$database"/{database,archive,spfile,controlfile}
ln -s "$build/tests/standin/rman" "$home/bin/rman"
touch "$home/lib/libobk.so"
# The scripts log in as this user, whose profile may take longer than a backup. A login keeps nothing of the environment.
printf '#!/bin/sh\n[ "$1" = - ] && exec env -u ORACLE_HOME -u ORACLE_SID %s "$2"\n' "$(command -v su)" >"$home/bin/su"
chmod +x "$home/bin/su"
export STACK_ENV_client="PATH=$home/bin:$PATH"
printf 'sys/%s\n' "$password" >"$database/login"
echo "$$00" >"$database/sets" # the pieces are numbered on from here: /tmp is shared with others
random_files "$database/database" 7 400000
make_logs() { # [DATABASE]: jobs leave the youngest ones to the next
    random_files "${1:-$database}/archive" 3 5120
    touch -d '1 hour ago' "${1:-$database}"/archive/*
}
make_logs
random_files "$database/spfile" 2 1
random_files "$database/controlfile" 2 70000
cp -a "$database" "${database}_2" # which numbers its pieces as ORCL does

# Options: all four parts, the logs to be deleted, two channels, up to four files in a piece; the script is written anew for each job.
command='SbtLink:oracle$0#ORCL#nightly#1-1-1-1-1-0-0-0-0-2-2-4-2-1'
cat >"$dir/etc/more-director.conf" <<CONF
FileSet { Name = Oracle; Include { Options { signature = SHA1 }; Plugin = "$command" } }
FileSet { Name = Logs; Include { Options { signature = SHA1 }; Plugin = "SbtLink:oracle\$0#ORCL#hourly#0-0-0-1-1-0-0-0-0-0-1-0-2-1" } }
FileSet { Name = Test; Include { Options { signature = SHA1 }; Plugin = "${command/ORCL/ORCL_2}" } }
JobDefs { Name = Common; Type = Backup; Agent Type = oracle_rman; Client = client; FileSet = Oracle; Storage = storage
  Pool = Default; Messages = Standard; Maximum Concurrent Jobs = 10; Allow Duplicate Jobs = yes; Accurate = yes }
Job { Name = Oracle; Type = Backup; Agent Type = oracle_rman; Job Defs = Common; Run = "Clone level=%l" }
Job { Name = Clone; Type = Backup; Agent Type = oracle_rman; Job Defs = Common }
Job { Name = Logs; Type = Backup; Agent Type = oracle_rman; Job Defs = Common; FileSet = Logs }
Job { Name = Test; Type = Backup; Agent Type = oracle_rman; Job Defs = Common; FileSet = Test }
CONF
start_system
cp "$dir/env" "$home/env"
for instance in ORCL ORCL_2; do
    ask_client 2 "agenttype=O,msg=A\$$instance\$$home\$sys\$$password\$$(id -un)" || fail "the instance isn't taken"
done

# Starts a backup, which starts its clone.
start_both() { # [LEVEL]; leaves their JobIds in $parent and $clone
    parent=$(start_job "run job=Oracle level=${1:-OracleFull} yes")
    wait_until 300 "the clone" eval 'catalog "SELECT JobId FROM Job WHERE Name = \"Clone\" AND JobId > $parent" | grep .'
    clone=$(catalog "SELECT MAX(JobId) FROM Job WHERE Name = 'Clone'")
}

pieces_of() { # INSTANCE JOBID,...: the pieces that they have saved, a line "PIECE JOBID" each
    catalog "SELECT CONCAT(Name, ' ', JobId) FROM File JOIN Path USING (PathId) JOIN Filename USING (FilenameId)
        WHERE JobId IN ($2) AND Path = '/@SBTLINK/$1/' AND Name != '' ORDER BY Name"
}

expect_no_remains() { # WHAT
    wait_until 60 "the end of rman after $1" eval "! pgrep -f '^$home/bin/rman'"
    wait_until 60 "the end of the pipes after $1" eval "! find /tmp -maxdepth 1 -name 'dozuze_*_$$[0-9][0-9]_1_*' | grep ."
}

expect_failure() { # WHAT
    local id status
    for id in "$parent" "$clone"; do
        status=$(end_of_job "$id")
        [[ $status == [fEA] ]] || fail "after $1 JobId $id ended with '$status'"
    done
    expect_no_remains "$1"
    ((logs == $(ls "$database/archive" | wc -l))) || fail "$1 deletes archived logs"
}

rman() { # COMMAND, with two channels
    printf "CONNECT TARGET sys/%s\nRUN {\n%s\n%s\n%s;\n}\n" "$password" \
        "ALLOCATE CHANNEL A DEVICE TYPE 'sbt_tape' PARMS='ENV=(JOBID=0)';" \
        "ALLOCATE CHANNEL B DEVICE TYPE 'sbt_tape' PARMS='ENV=(JOBID=0)';" "$1" |
        ORACLE_HOME=$home ORACLE_SID=ORCL timeout 300 "$home/bin/rman" nocatalog
}

restore_piece() { # PIECE JOBID; prints the JobId of the restore
    local bootstrap=$work/$1.bsr
    catalog "SELECT CONCAT('Storage=\"$storage\"\nVolume=\"', VolumeName, '\"\nMediaType=\"', MediaType,
                '\"\nVolSessionId=', VolSessionId, '\nVolSessionTime=', VolSessionTime,
                '\nVolAddr=', (StartFile << 32) + StartBlock, '-', (JobMedia.EndFile << 32) + JobMedia.EndBlock,
                '\nFileIndex=', FileIndex)
        FROM File JOIN Filename USING (FilenameId) JOIN JobMedia USING (JobId) JOIN Job USING (JobId)
        JOIN Media USING (MediaId)
        WHERE JobId = $2 AND Filename.Name = '$1' AND FileIndex BETWEEN FirstIndex AND LastIndex ORDER BY JobMediaId" >"$bootstrap"
    [[ -s $bootstrap ]] || fail "$1 is on no volume"
    start_job "run job=Restore bootstrap=$bootstrap where=\"\" yes"
}

# A job whose pieces were all taken by the other one says so, and has ended well otherwise.
expect_saved() { # JOBID WHAT
    local status
    status=$(end_of_job "$1")
    [[ $status != W ]] || ! grep -qF "JobId $1: Error: No oracle backup piece have been backed up in this job." "$dir/log/director.log" ||
        (($(catalog "SELECT JobErrors FROM Job WHERE JobId = $1") > 1)) || return 0
    [[ $status == T ]] || fail "$2 (JobId $1) ended with '$status'"
}

expect_backup() { # WHAT
    expect_saved "$parent" "$1"
    expect_saved "$clone" "$1, in the clone"
    expect_no_remains "$1"
    wait_until 60 "the deletion of archived logs after $1" eval '[[ ! $(ls "$database/archive") ]]'
}

# Every piece that rman believes to be saved is in one of the jobs, and in one only.
expect_pieces() { # INSTANCE JOBID,...
    pieces_of "$@" >"$work/saved"
    cut -d ' ' -f 5 "$home/oradata/$1/pieces" | sort -u | diff - <(cut -d ' ' -f 1 "$work/saved") ||
        fail "the jobs haven't saved what rman has of $1"
}
sha1sum "$database"/*/* >"$work/sums"
start_both
other=$(start_job "run job=Test level=OracleFull yes")
expect_ok "$other" "the other instance's backup"
expect_backup "a backup"
expect_pieces ORCL_2 "$other"
expect_pieces ORCL "$parent,$clone"
first=$parent

# The instance is lost, and each piece comes back when rman asks for it.
rm "$database"/database/*
restores=()
while read -r piece id; do
    [[ $piece != *_database_* && $piece != *_archive_* ]] || restores+=("$(restore_piece "$piece" "$id")")
done <"$work/saved"
rman "RESTORE DATABASE" >"$work/rman.out" && rman "RESTORE ARCHIVELOG ALL" >>"$work/rman.out" ||
    fail "rman restores nothing: $(<"$work/rman.out")"
for id in "${restores[@]}"; do expect_ok "$id" "the restore of a piece"; done
sha1sum --check --quiet "$work/sums" || fail "the restored instance differs"
expect_no_remains "a restore"

touch -d '1 hour ago' "$database"/archive/*
logs=3
# Whatever goes wrong with one piece, no job of that backup counts.
for fault in "cut 2" "die 1" "exit 3"; do
    echo "$fault" >"$home/faults"
    start_both
    expect_failure "'$fault'"
done

wait_for_piece() { # what the job says of it may come only when it moves again
    wait_until 300 "a piece that hangs" test -e "$home/hanging"
    rm "$home/hanging"
}

echo "hang 1" >"$home/faults"
start_both
wait_for_piece
console "cancel jobid=$parent yes" >/dev/null
expect_failure "a cancel"

start_both
wait_for_piece
kill_daemon storage # which nobody writes to
expect_failure "a lost storage daemon"
start_daemon storage

rm "$home/faults"

# The director is lost before the catalog has the backup.
catalog "LOCK TABLES File WRITE; SELECT SLEEP(1000)" >/dev/null 2>&1 &
wait_until 60 "a locked catalog" eval 'catalog "SHOW PROCESSLIST" | grep "User sleep"'
start_both
wait_until 300 "a director that stores what was saved" eval 'catalog "SHOW PROCESSLIST" | grep "Waiting for table metadata lock"'
for id in "$parent" "$clone"; do wait_until 60 "the end of its data" grep -q "JobId $id: Elapsed time=" "$dir/log/director.log"; done
kill_daemon director
catalog "$(catalog "SELECT CONCAT('KILL ', ID) FROM information_schema.PROCESSLIST WHERE INFO = 'SELECT SLEEP(1000)'")"
start_daemon director
expect_failure "a lost director"

# For rman the lost pieces are a backup to build on.
expect_files() { # COUNT WHAT: the next backup saves so many of the database's files
    local before
    before=$(grep -c " database " "$database/pieces")
    start_both OracleLevel1
    expect_backup "$2"
    (($(grep -c " database " "$database/pieces") - before == $1)) || fail "$2 doesn't save $1 files of the database"
}
expect_files 7 "the backup after all this"
for log in 0 1 2; do
    piece=$(awk -v "log_name=$log" '$4 == "archive" && $6 == log_name { piece = $5 } END { print piece }' "$database/pieces")
    pieces_of ORCL "$parent,$clone" | grep -qF "$piece " || fail "log $log was deleted, and only a lost backup has it"
done
echo "new" >>"$database/database/3"
expect_files 1 "the next one"
console "delete jobid=$first yes" >/dev/null
expect_files 7 "the backup after the loss of the full one"
expect_files 0 "the one behind it"

# While a long backup is at work, the jobs beside it keep the disk of the logs free; but none goes that it is reading itself.
# What another instance's backup reads is no matter.
make_logs "${database}_2"
echo "hang 3" >"$home/faults"
other=$(start_job "run job=Test level=OracleFull yes")
wait_for_piece
for part in database archive; do
    make_logs
    echo "hang $([[ $part == database ]] && echo 1 || echo 3)" >"$home/faults"
    start_both
    wait_for_piece
    rm "$home/faults"
    expect_ok "$(start_job "run job=Logs level=OracleFull yes")" "the backup of the logs beside a long one"
    if [[ $part == database ]]; then
        wait_until 60 "the deletion of archived logs beside a long backup" eval '[[ ! $(ls "$database/archive") ]]'
    else
        sleep 1
    fi
    touch "$home/go"
    expect_backup "the long backup"
    rm "$home/go"
done
expect_ok "$other" "the long backup of the other instance"

full=$parent
touch "$database"/database/* # a piece without files doesn't hang
echo "hang 1" >"$home/faults"
start_both OracleLevel1
wait_for_piece
rm "$home/faults"
console "delete jobid=$full yes" >/dev/null
touch "$home/go"
[[ $(end_of_job "$parent") == W ]] || fail "a backup doesn't say that the one it builds on has been removed meanwhile"
end_of_job "$clone" >/dev/null

! grep -rlF -e "$password" "$dir/log" "$dir/working" || fail "the password stands in a log"
