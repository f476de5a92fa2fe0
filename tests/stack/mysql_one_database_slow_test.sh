#!/usr/bin/env bash
# Of a server only one database goes back to the second before a mistake; the others stay as they are now. With changes
# logged as rows, compressed, and as statements: they name databases in every way, and one change may touch several. The server
# knows the statements of newer ones alone.
source "$(dirname "$0")/functions.sh"
source "$(dirname "$0")/mysql_functions.sh"
{
    mysql_job Shop "/@MYSQL/shop/[--single-transaction]"
    mysql_job Small /@MYSQL/shop/small/[] | sed "s/Pool = Default/Pool = Other/"
    echo 'Pool { Name = Other; Pool Type = Backup; Storage = storage; Label Format = "Other-" }'
} >"$dir/etc/more-director.conf"
export STACK_ENV_client="LD_PRELOAD=$build/tests/preload/newer_mysql.so"
start_system
start_server shop
job=Shop

# Everything of the second job, and of the first one the dump of a database.
restore_database() { # NAME FULL LATER OPTIONS
    local index
    index=$(catalog "SELECT FileIndex FROM File JOIN Path USING (PathId) JOIN Filename USING (FilenameId)
        WHERE JobId = $2 AND Path = '/@MYSQL/shop/' AND Name = '$1'")
    [[ $index ]] || fail "the catalog has no dump of $1"
    for id in "$2" "$3"; do
        catalog "SELECT CONCAT('Storage=\"$storage\"\nVolume=\"', VolumeName, '\"\nMediaType=\"', MediaType,
                '\"\nVolSessionId=', VolSessionId, '\nVolSessionTime=', VolSessionTime,
                '\nFileIndex=', IF(JobId = $2, '$index', CONCAT(FirstIndex, '-', LastIndex)))
            FROM JobMedia JOIN Job USING (JobId) JOIN Media USING (MediaId) WHERE JobId = $id ORDER BY JobMediaId"
    done >"$work/bootstrap"
    expect_ok "$(start_job "run job=Restore bootstrap=$work/bootstrap where=\"\" pluginoptions=\"$4\" yes")" "the restore of $1"
}

locker() { sql shop "SELECT CONCAT('KILL ', ID) FROM information_schema.PROCESSLIST WHERE INFO LIKE 'CREATE TABLE stock.slow%'" | grep .; }
change() {
    sql shop "$1
        INSERT INTO orders.moves (what) VALUES (CONCAT(CHAR(0), '$RANDOM')), ('$RANDOM');
        USE stock; INSERT INTO orders.moves (what) VALUES ('from elsewhere'); INSERT INTO moves (what) VALUES (UUID());
        $both
        START TRANSACTION; UPDATE total SET number = number + 1; UPDATE orders.total SET number = number * 2; COMMIT;
        USE orders; UPDATE stock.total SET number = number + 1; UPDATE total SET number = number + 5;
        TRUNCATE stock.latest; INSERT INTO stock.latest (what) VALUES ('$RANDOM'); ALTER TABLE stock.latest ADD COLUMN c$RANDOM$RANDOM INT"
}

sql shop "CREATE DATABASE stock; CREATE DATABASE orders"
for database in stock orders; do
    sql shop "USE $database; CREATE TABLE moves (id INT PRIMARY KEY AUTO_INCREMENT, what BLOB);
        CREATE TABLE total (number INT); INSERT INTO total VALUES (1); CREATE TABLE latest (what BLOB)"
done
update_both="UPDATE orders.total o, stock.total s SET o.number = o.number + 1, s.number = s.number + 1;
    UPDATE stock.total s, orders.total o SET o.number = o.number + 1, s.number = s.number + 1;"
for format in ROW STATEMENT; do
    both=
    [[ $format != ROW ]] || both=$update_both # as a statement it can't be run for one alone
    sql shop "SET GLOBAL binlog_format = $format; SET GLOBAL log_bin_compress = ('$format' = 'ROW'); SET GLOBAL log_bin_compress_min_len = 10"
    change ""
    backup Full
    full=$jobid
    ! grep -F "Purge bin logs failed" "$dir/log/director.log" || fail "the server refuses to remove logs"
    change "TRUNCATE orders.latest;"
    good=$(sums shop orders)
    both_good=$(sums shop orders stock)
    sleep 1 # the time to stop at counts in seconds
    moment=$(date '+%F %T')
    change "DROP TABLE orders.latest;"
    backup Incremental
    [[ $format != ROW ]] || early=("$both_good" "$moment" "$(date -d "1 second" "+%F %T")")
    sleep 1 # the next Full must not begin within that second
    change ""
    live=$(sums shop stock)
    # Meanwhile nobody can look at all tables of the other one.
    sql shop "CREATE TABLE stock.slow SELECT SLEEP(1000)" >/dev/null 2>&1 &
    wait_until 60 "a locked table" locker
    restore_database orders "$full" "$jobid" "mysql:I&A&NO&$moment"
    sql shop "$(locker)"
    wait "$!" || true
    [[ $(sums shop orders) == "$good" ]] || fail "logged as $format, the database isn't as it was at $moment"
    [[ $(sums shop stock) == "$live" ]] || fail "logged as $format, the restore has changed another database"
done

id=$(replace=ifnewer start_plugin_restore "$jobid" "mysql:I&A&NO")
[[ $(end_of_job "$id") == [fE] && $(sums shop orders) == "$good" ]] || fail "replace=ifnewer has changed a database"

sql shop "$update_both"
backup Incremental
id=$(start_plugin_restore "$jobid" "mysql:I&A&NO")
[[ $(end_of_job "$id") == [fE] ]] || fail "half of a statement can't have been replayed"

# The files alone, in a folder where one is too long already; beside the server's own there is no place for them.
mkdir "$work/logs"
log=$(catalog "SELECT Name FROM File JOIN Path USING (PathId) JOIN Filename USING (FilenameId)
    WHERE JobId = $jobid AND Path = '/@MYSQL/shop/BinLogs/' AND Name != '' LIMIT 1")
head -c 5000000 /dev/zero >"$work/logs/$log"
expect_ok "$(start_plugin_restore "$jobid" "mysql:I&N&$work/logs/")" "the restore of the logs' files"
cmp "$work/logs/$log" "$work/shop/data/$log" || fail "the log's file differs"
id=$(start_plugin_restore "$jobid" "mysql:I&N&NO")
[[ $(end_of_job "$id") == [fE] ]] || fail "a log can't have taken the place of the server's own"

# The whole server goes back to a time before its last Full. While it waits for a table another restore comes and goes.
sql shop "CREATE DATABASE small; CREATE TABLE small.t SELECT 1 AS i"
job=Small
backup Full
sql shop "CREATE TABLE stock.slow SELECT SLEEP(1000)" >/dev/null 2>&1 &
wait_until 60 "a locked table" locker
id=$(start_job "restore client=$client fileset=Shop where=/ before=\"${early[2]}\" select all done" mod 13 "mysql:I&A&NO&${early[1]}" yes)
waits() { sql shop "SELECT 1 FROM information_schema.PROCESSLIST WHERE USER = 'backup' AND STATE LIKE 'Waiting%lock'" | grep .; }
wait_until 60 "a restore that waits" waits
expect_ok "$(start_plugin_restore "$jobid" mysql:F)" "the restore beside it"
sql shop "$(locker)"
expect_ok "$id" "the restore to a time before the last Full"
[[ $(sums shop orders stock) == "${early[0]}" ]] || fail "the databases aren't as they were at ${early[1]}"

# The last Full is too young for that time, and for its own second, in which later changes may follow. So is the dump of a database.
sql shop "DROP DATABASE stock; DROP DATABASE small"
own=$(grep -aho -e "-- Moment: [0-9]*" "$volumes"/Volume* | sort | tail -n 1)
refused() { # JOBID TIME
    [[ $(end_of_job "$(start_plugin_restore "$1" "mysql:I&A&NO&$2")") == [fE] ]] || fail "a restore of $1 to $2 brings a later state"
    [[ ! $(sql shop "SHOW DATABASES WHERE \`Database\` IN ('stock', 'small')") ]] || fail "a refused dump leaves an empty database"
}
refused "$full" "${early[1]}"
refused "$full" "$(date -d "@${own##* }" '+%F %T')"
refused "$jobid" "${early[1]}"

# A replica logs nothing of what it receives.
sql shop "CHANGE MASTER TO MASTER_HOST = 'nowhere'"
[[ $(end_of_job "$(start_job "run job=Shop level=Incremental yes")") == [fE] ]] || fail "the logs of a replica pass for all changes"
exit 0
