#!/usr/bin/env bash
# Whatever fails while a MySQL server is saved or restored fails the job, once. The server keeps its logs then, the next
# Incremental builds on the last good job, and nothing is left behind: no program, descriptor or file.
source "$(dirname "$0")/functions.sh"
source "$(dirname "$0")/mysql_functions.sh"
clean_up() {
    for name in "${servers[@]}"; do stop_server "$name"; done
    umount "$work/tiny" "$work/large" 2>/dev/null || true
}
{
    for name in Shop Twin; do mysql_job $name "/@MYSQL/shop/[--lock-tables --ignore-table=a.slow]"; done
    mysql_job Still "/@MYSQL/shop/[--lock-all-tables]"
} >"$dir/etc/more-director.conf"
start_system
start_server shop
start_server empty
sql shop "CREATE DATABASE a; CREATE TABLE a.t (i INT PRIMARY KEY, b BLOB);
    INSERT INTO a.t SELECT seq, RANDOM_BYTES(1000) FROM a.seq_1_to_20000"
job=Shop
backup Full
full=$jobid

client_pid=$(<"$dir/client.pid")
belongings() { # the file daemon's programs and descriptors, and the files of the plug-in
    ps -o pid= --ppid "$client_pid" || true
    ls -l "/proc/$client_pid/fd" | sed 's/.*-> //' | sort
    ls "$dir/data"
}
before=$(belongings)
nothing_left() { [[ $(belongings) == "$before" ]]; }
logs() { sql shop "SHOW MASTER LOGS" | cut -f 1; }
state() { cat "$dir/data/mysql_agent.state"; }

expect_failure() { # JOBID WHAT [STATUS]
    [[ $(end_of_job "$1") == [${3:-fE}] ]] || fail "a job with $2 isn't shown as failed"
    wait_until 60 "what a job with $2 leaves behind" nothing_left
    [[ $marks == "$(state)" ]] || fail "a job with $2 counts for later ones: $(state)"
    local log
    for log in $known_logs; do
        grep -qx "$log" < <(logs) || fail "a job with $2 has purged $log"
    done
}

# A tool that does something else for a database.
fault() { # TOOL SCRIPT [DATABASE]
    local real
    real=$(command -v "$1" || command -v mariadb-binlog)
    rm -f "$tools/$1"
    [[ $2 ]] || { ln -s "$real" "$tools/$1"; return; }
    printf '#!/usr/bin/env bash\n[[ ${!#} == %s ]] || exec %q "$@"\n%s\n' "${3:-a}" "$real" "$2" >"$tools/$1"
    chmod +x "$tools/$1"
}

sql shop "INSERT INTO a.t VALUES (0, 'new')"
marks=$(state)
known_logs=$(logs)
fault mysqldump 'exit 2'
expect_failure "$(start_job "run job=Shop level=Full yes")" "a dump that doesn't begin"
fault mysqldump 'mysqldump "$@" | head -c 3000000; exit 3'
expect_failure "$(start_job "run job=Shop level=Full yes")" "a dump that breaks off"
end_locks="mariadb --no-defaults --socket=$work/shop/socket --user=root -BNe \"SELECT CONCAT('KILL ', ID, ';')
    FROM information_schema.PROCESSLIST WHERE USER = 'backup' AND COMMAND = 'Sleep'\" |
    mariadb --no-defaults --socket=$work/shop/socket --user=root"
fault mysqldump "$end_locks; exec mysqldump \"\$@\"" mysql
expect_failure "$(start_job "run job=Shop level=Full yes")" "locks that somebody has ended"
fault mysqldump "mysqldump \"\$@\"; $end_locks"
expect_failure "$(start_job "run job=Still level=Full yes")" "a lock for the whole dump that somebody has ended"
fault mysqldump ''
mv "$tools/mysqldump" "$tools/away"
expect_failure "$(start_job "run job=Shop level=Full yes")" "a missing tool"
mv "$tools/away" "$tools/mysqldump"

# The dump waits for a table that somebody has locked.
sql shop "LOCK TABLES a.t WRITE; SELECT SLEEP(1000)" >/dev/null 2>&1 &
locker() { sql shop "SELECT CONCAT('KILL ', ID, ';') FROM information_schema.PROCESSLIST WHERE INFO = 'SELECT SLEEP(1000)'" | grep .; }
wait_until 120 "a locked table" locker
waits() { sql shop "SELECT 1 FROM information_schema.PROCESSLIST WHERE STATE LIKE '%lock%' AND USER = 'backup'" | grep -q 1; }
id=$(start_job "run job=Shop level=Full yes")
wait_until 120 "a dump that waits" waits
console "cancel jobid=$id yes" >/dev/null
expect_failure "$id" "a cancel" A
sql shop "$(locker)"

# The storage daemon is lost in the middle of a dump.
start_half_dump() { # JOB [LAST DATABASE]
    rm -f "$work/begun" "$work/go"
    fault mysqldump "mysqldump \"\$@\" | { head -c 3000000; touch $work/begun; while [[ ! -e $work/go ]]; do sleep 0.1; done; cat; }" "${2:-a}"
    id=$(start_job "run job=$1 level=Full yes")
    wait_until 120 "a dump that has begun" test -e "$work/begun"
    fault mysqldump ''
}
lose_storage() { # it is back at once, or the director would look for it for long
    kill_daemon storage
    start_daemon storage
    touch "$work/go"
}
start_half_dump Shop
lose_storage
expect_failure "$id" "a lost storage daemon"

# After all that an Incremental goes on where the first Full has ended. Logs are also saved where they can't be replayed.
rm "$tools/mysqlbinlog"
backup Incremental
grep -q "JobId $jobid: Warning: .*mysqlbinlog doesn't run" "$dir/log/director.log" || fail "nobody hears of the missing tool for logs"
fault mysqlbinlog ''
saved=$(sums shop a)
chain=$full,$jobid
use_empty() { # FOLDER of its logs
    request MI shop strHostIp=localhost strUser=backup strPasswd="$password" "strSocket=$work/empty/socket" "strRunBinPath=$tools" \
        "strLogPath=$1" || fail "the instance can't be moved to another server"
}
use_empty "$work/empty/data"

expect_failed_restore() { # WHAT [JOBID [STATUS]]
    local id=${2:-}
    [[ $id ]] || id=$(items=1 start_plugin_restore "$full" mysql:F) # the dump alone
    [[ $(end_of_job "$id") == [${3:-fE}] ]] || fail "a restore with $1 isn't shown as failed"
    wait_until 60 "what a restore with $1 leaves behind" nothing_left
}
ready='echo "ERROR 1644 (45000) at line 2: All is done up to here: 1" >&2' # as the client says that it is logged in
fault mysql "$ready; head -c 100000 >/dev/null; exit 1"
expect_failed_restore "a client that ends early"
fault mysql "$ready; cat >/dev/null; exit 1"
expect_failed_restore "a client that fails at the end"

# The client is in the middle of a dump.
start_half_restore() {
    rm -f "$work/begun" "$work/go"
    id=$(items=1 start_plugin_restore "$full" mysql:F)
    wait_until 120 "a restore that has begun" test -e "$work/begun"
}
fault mysql "$ready; head -c 100000 >/dev/null; touch $work/begun; while [[ ! -e $work/go ]]; do sleep 0.1; done; cat >/dev/null"
start_half_restore
console "cancel jobid=$id yes" >/dev/null
expect_failed_restore "a cancel" "$id" A
start_half_restore
lose_storage
expect_failed_restore "a lost storage daemon" "$id"
# The server ends the client's session: nothing of the rest is tried.
fault mysql "{ read -r line; read -r line; echo \"\$line\"; head -c 100000; touch $work/begun; while [[ ! -e $work/go ]]; do sleep 0.1; done; cat; sleep 1000; } | mysql \"\$@\""
start_half_restore
sql empty "$(sql empty "SELECT CONCAT('KILL ', ID, ';') FROM information_schema.PROCESSLIST WHERE USER = 'backup' AND DB = 'a'")"
touch "$work/go"
expect_failed_restore "a lost session" "$id"
fault mysql ''
# The server would write what is loaded to its logs, on a disk that is nearly full.
if mkdir "$work/tiny" && mount -t tmpfs -o size=1m tmpfs "$work/tiny" 2>/dev/null; then
    head -c 1000000 /dev/zero >"$work/tiny/log"
    use_empty "$work/tiny"
    before_it=$(sums empty a)
    expect_failed_restore "a full disk"
    [[ $(sums empty a) == "$before_it" ]] || fail "a restore without room for the logs has changed the database"
    umount "$work/tiny"
    use_empty "$work/empty/data"
fi
# A large one has room although others have nearly filled it.
if truncate -s 4G "$work/disk" && mkfs.ext4 -q "$work/disk" && mkdir "$work/large" && mount -o loop "$work/disk" "$work/large" 2>/dev/null; then
    fallocate -l "$(($(df --output=avail -B 1 "$work/large" | tail -n 1) - 150000000))" "$work/large/films"
    use_empty "$work/large"
    expect_ok "$(items=1 start_plugin_restore "$full" mysql:F)" "a restore beside films"
    umount "$work/large"
    use_empty "$work/empty/data"
fi
rm "$tools/mysqlbinlog"
expect_failed_restore "a missing tool for logs" "$(start_plugin_restore "$chain" "mysql:I&A")"
fault mysqlbinlog ''
expect_ok "$(start_plugin_restore "$chain" "mysql:I&A")" "the restore"
[[ $(sums empty a) == "$saved" ]] || fail "the restored database differs"

# A time before the dump: nothing is touched.
id=$(start_plugin_restore "$chain" "mysql:I&A&NO&$(date -d '-1 day' '+%F %T')")
[[ $(end_of_job "$id") == [fE] ]] || fail "a restore to a time before its dump isn't shown as failed"
[[ $(sums empty a) == "$saved" ]] || fail "a restore to a time before its dump has changed the database"

# A server that has lost logs has to be saved whole again.
request MI shop strHostIp=localhost strUser=backup strPasswd="$password" "strSocket=$work/shop/socket" "strRunBinPath=$tools" \
    "strLogPath=$work/shop/data" || fail "the instance can't be moved back"
sql shop "FLUSH LOGS; FLUSH LOGS"
sql shop "PURGE MASTER LOGS TO '$(logs | tail -n 1)'"
marks=$(state)
known_logs=$(logs)
expect_failure "$(start_job "run job=Shop level=Incremental yes")" "a hole in the logs"

# Another Job's first Full is at work while this one's ends, and purges logs: the other one's next backup still needs some.
# Beside this table it lets the server's tables be changed soon, else one Full would wait for the other.
sql shop "CREATE TABLE a.held (i INT) ENGINE=MyISAM"
sql shop "SET GLOBAL net_write_timeout = 1" # nor does a storage that pauses end a dump
sql shop "CREATE DATABASE b; CREATE TABLE b.emptied SELECT 1 AS i; CREATE TABLE b.gone (i INT); CREATE TABLE b.kept SELECT 1 AS i"
sql shop "$(printf 'CREATE TABLE b.cache%s SELECT 1 AS i;' {1..30})"
start_half_dump Twin b
sql shop "$(printf 'TRUNCATE b.cache%s;' {1..30}) TRUNCATE b.emptied; CREATE TABLE b.fresh SELECT 1 AS i; DROP TABLE b.gone" # which costs the Full no more than that
# A change of a table is at work when a Full begins: neither waits for the other for good.
sql shop "CREATE TABLE a.slow (i INT PRIMARY KEY, text TEXT, sum CHAR(32) AS (MD5(REPEAT(text, 1000000))) VIRTUAL);
    INSERT INTO a.slow (i, text) SELECT seq, 'a' FROM a.seq_1_to_300"
sql shop "ALTER TABLE a.slow ADD INDEX (sum), ALGORITHM = INPLACE" &
change=$!
wait_until 60 "a change at work" eval 'sql shop "SHOW PROCESSLIST" | grep -q "altering table"'
backup Full
wait "$change"
touch "$work/go"
expect_ok "$id" "the other Full"
for name in emptied gone; do
    grep -q "JobId $id: Warning: .*missing in this backup: b.\`$name\`" "$dir/log/director.log" || fail "nobody hears that a Full lacks b.$name"
done
expect_ok "$(items=2 start_plugin_restore "$id" "mysql:F&copy")" "the restore of a database that was changed while it was saved"
[[ $(sql shop "SHOW TABLES FROM copy WHERE Tables_in_copy NOT LIKE 'cache%'; SELECT * FROM copy.kept") == $'emptied\nkept\n1' ]] || fail "what a Full has of a database that was changed meanwhile"
[[ $(sql shop "SELECT @@net_write_timeout") == 1 ]] || fail "a Full leaves another setting on the server"
job=Twin
backup Incremental

# Somebody empties a table that an open transaction has read. The dump waits for him, and he for the transaction, which has to be
# able to end.
sql shop "CREATE TABLE a.now (i INT) ENGINE=MEMORY; INSERT INTO a.now VALUES (1)"
rm -f "$work/go"
{
    echo "START TRANSACTION; SELECT * FROM a.now; UPDATE a.t SET b = '' WHERE i = 1;"
    while [[ ! -e $work/go ]]; do sleep 0.1; done
    echo "COMMIT;"
} | mariadb --no-defaults --unbuffered --socket="$work/shop/socket" --user=root >"$work/read" &
change=$!
wait_until 60 "an open transaction" test -s "$work/read"
sql shop "TRUNCATE a.now" &
emptying=$!
id=$(start_job "run job=Shop level=Full yes")
dump_waits() { sql shop "SELECT INFO FROM information_schema.PROCESSLIST WHERE STATE LIKE '%lock%' AND USER = 'backup'" | grep -F 'FROM `now`'; }
wait_until 300 "a dump that waits for a table" dump_waits
touch "$work/go"
wait_until 60 "the end of a transaction that the dump holds up" test ! -e "/proc/$change"
wait "$change" "$emptying"
expect_ok "$id" "the backup beside an open transaction"

# So has one whose logs don't hold all changes, also when it logs them again by the next night.
for options in "--log-bin=bin --binlog-ignore-db=a" --skip-log-bin; do
    job=Shop
    backup Full
    stop_server shop
    run_server shop $options
    [[ $(end_of_job "$(start_job "run job=Shop level=Incremental yes")") == [fE] ]] || fail "$options: a job that misses changes isn't shown as failed"
    stop_server shop
    run_server shop --log-bin=bin
    marks=$(state)
    known_logs=$(logs)
    expect_failure "$(start_job "run job=Shop level=Incremental yes")" "changes from a time with $options"
done
exit 0
