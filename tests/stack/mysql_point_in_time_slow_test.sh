#!/usr/bin/env bash
# Two databases are written to without a pause while they are saved: a Full, an Incremental, a Differential, an Incremental.
# Then a table was emptied by mistake, and the server goes back to the second before: in place, beside its own logs, and on
# an empty server from all of the jobs. What the restore did is itself saved by the next job. Another Job saves the same
# server in between, and takes no log from the first one.
source "$(dirname "$0")/functions.sh"
source "$(dirname "$0")/mysql_functions.sh"
{
    mysql_job Shop "/@MYSQL/shop/[--single-transaction]"
    mysql_job Other "/@MYSQL/shop/[--single-transaction]"
    mysql_job Names '/@MYSQL/shop/Names/[]"; Plugin = "mysql:/@MYSQL/shop/NAMES/[]'
    mysql_job Twins /@MYSQL/shop/twins/[]
} >"$dir/etc/more-director.conf"
start_system
start_server shop
start_server empty

sql shop "CREATE DATABASE stock; CREATE DATABASE orders;
    CREATE TABLE stock.moves (id INT PRIMARY KEY AUTO_INCREMENT, what BLOB); CREATE TABLE stock.total (number INT);
    CREATE TABLE orders.moves (id INT PRIMARY KEY AUTO_INCREMENT, what BLOB); CREATE TABLE orders.total (number INT);
    CREATE TABLE orders.latest (what BLOB);
    INSERT INTO stock.total VALUES (0); INSERT INTO orders.total VALUES (0);
    INSERT INTO orders.moves (what) SELECT RANDOM_BYTES(1000) FROM stock.seq_1_to_20000;
    CREATE DATABASE Names; CREATE TABLE Names.T (i INT); CREATE PROCEDURE Names.P() SELECT 42"

# A change that is missing or applied twice shows in the totals. Statements often name another database than the current
# one. No dump can do with a table that is truncated meanwhile.
start_writer() {
    rm -f "$work/enough"
    perl -e '$| = 1;
        for (my $i = 0; !-e $ARGV[0]; $i++) {
            print "USE ", ($i % 2 ? "stock" : "orders"), "; START TRANSACTION;",
                "INSERT INTO stock.moves (what) VALUES (CONCAT(CHAR(0), $i)); UPDATE stock.total SET number = number + 1;",
                "INSERT INTO orders.moves (what) SELECT what FROM stock.moves ORDER BY id DESC LIMIT 1;",
                "UPDATE orders.total SET number = number + 1; INSERT INTO orders.latest VALUES ($i); COMMIT; DO SLEEP(0.003);\n";
            print -e $ARGV[1] ? "TRUNCATE TABLE" : "DELETE FROM", " orders.latest;\n" if $i % 50 == 0;
        }' "$work/enough" "$work/full_is_done" | mariadb --no-defaults --socket="$work/shop/socket" --user=root &
    writer=$!
}
stop_writer() {
    touch "$work/enough"
    wait "$writer" || fail "the writer of the test failed"
}
total() { sql shop "SELECT number FROM stock.total"; }
more_is_written() { # after $before
    (($(total) > before))
}
job=Shop
backup_while_writing() { # LEVEL
    before=$(total)
    wait_until 60 "a change" more_is_written
    backup "$1"
    jobs+=("$jobid")
}
restore_shop() { # JOBIDS OPTIONS
    expect_ok "$(start_plugin_restore "$1" "$2")" "the restore of $1"
}

use_server() { # NAME
    request MI shop strHostIp=localhost strUser=backup strPasswd="$password" "strSocket=$work/$1/socket" \
        "strRunBinPath=$tools" "strLogPath=$work/$1/data" || fail "the instance can't be moved to another server"
}

# The first Full has to wait for a temporary table. Before it looks again, another log begins with one that is needed later.
rm "$tools/mysqladmin"
printf '#!/bin/sh\nmysqladmin "$@" || exit\n[ -e %q ] && exit\nmariadb --no-defaults --socket=%q --user=root -e "%s" >%q 2>&1 &\nsleep 0.5' \
    "$work/used" "$work/shop/socket" "SET binlog_format = STATEMENT; CREATE TEMPORARY TABLE stock.first (i INT); DO SLEEP(1.5);
        DROP TEMPORARY TABLE stock.first; FLUSH LOGS; CREATE TEMPORARY TABLE stock.early SELECT 1 AS i; DO SLEEP(3);
        INSERT INTO stock.moves (what) SELECT i FROM stock.early" "$work/used" >"$tools/mysqladmin"
chmod +x "$tools/mysqladmin"

jobs=()
start_writer
backup_while_writing Full
touch "$work/full_is_done"
backup_while_writing Incremental
sql shop "FLUSH LOGS; CREATE DATABASE fresh; CREATE TABLE fresh.t (i INT); CREATE USER newcomer@localhost;
    CREATE TABLE stock.later (i INT); CREATE VIEW stock.latest AS SELECT * FROM stock.later; INSERT INTO stock.later VALUES (1);
    RENAME TABLE IF EXISTS stock.earlier TO stock.later; INSERT INTO Names.T VALUES (1); CREATE TABLE Names.U SELECT * FROM Names.T;
    CREATE EVENT stock.once ON SCHEDULE AT NOW() + INTERVAL 1 YEAR DO SELECT 1; ALTER EVENT stock.once COMMENT 'later';
    CREATE TABLE fresh.prices (i INT) WITH SYSTEM VERSIONING; SET system_versioning_alter_history = KEEP; ALTER TABLE fresh.prices ADD COLUMN j INT;
    LOCK TABLES stock.total WRITE; CREATE TABLE IF NOT EXISTS stock.total (number INT)" # is logged as if it were new
sql shop "SET sql_mode = ORACLE; CREATE TEMPORARY TABLE stock.open (i INT)"
backup_while_writing Differential
job=Other
backup Full
job=Shop
sql shop "INSERT INTO fresh.t VALUES (1), (2)"
stop_writer

good=$(sums shop stock orders)
fresh=$(sums shop fresh)
sleep 1 # the time to stop at counts in seconds
moment=$(date '+%F %T')
start_writer
sql shop "TRUNCATE orders.moves; FLUSH LOGS; INSERT INTO fresh.t VALUES (3); INSERT INTO stock.later VALUES (2)"
live=$(sums shop fresh)
backup_while_writing Incremental
stop_writer

restore_shop "${jobs[0]},${jobs[2]},${jobs[3]}" "mysql:I&A&NO&$moment"
[[ $(sums shop stock orders) == "$good" ]] || fail "the databases are not as they were at $moment"
[[ $(sums shop fresh) == "$live" ]] || fail "a database that was not restored has changed"

# The server's own logs are as they were: the next job builds on them. A server that went down has logged no end of its
# temporary tables, and sessions get the same numbers again.
for i in 1 2; do
    sql shop "SET binlog_format = STATEMENT, pseudo_thread_id = 7; CREATE TEMPORARY TABLE stock.open (i INT); SET sql_log_bin = 0"
    stop_server shop
    run_server shop --log-bin=bin
done
# The account of the plug-in gets another password, which the restore brings to the other server.
old_password=$password
sql shop "ALTER USER backup@localhost IDENTIFIED BY 'another'"
password=another
use_server shop
backup Incremental
last=$jobid
password=$old_password
use_server empty
restore_shop "$(IFS=,; echo "${jobs[*]}")" "mysql:I&A&NO&$moment"
[[ $(sums empty stock orders) == "$good" ]] || fail "the databases on the empty server are not as they were at $moment"
[[ $(sums empty fresh) == "$fresh" ]] || fail "the database that came after the Full is not as it was at $moment"
[[ $(sql empty "SELECT COUNT(*) FROM mysql.user WHERE User = 'newcomer'") == 1 ]] || fail "the account that came after the Full is missing"
# It would write its next logs over those.
[[ $(cd "$work/empty/data"; ls bin.0*) == "$(sql empty "SHOW MASTER LOGS" | cut -f 1)" ]] || fail "replayed logs stand among the server's own"

start_server second --log-bin=bin --lower-case-table-names=1 --wait-timeout=3
use_server second
ln -sf "$work/late" "$tools/mysqlbinlog" # the first log comes later than the server waits for its clients
printf '#!/bin/sh\n[ -e %q ] || { touch %q; sleep 4; }\nexec %q "$@"\n' "$work/waited" "$work/waited" \
    "$(command -v mysqlbinlog || command -v mariadb-binlog)" >"$work/late"
chmod +x "$work/late"
restore_shop "${jobs[0]},${jobs[2]},${jobs[3]},$last" "mysql:D&A"
password=another
[[ $(sums second stock orders fresh) == "$(sums shop stock orders fresh)" ]] || fail "what the restore did is missing in the next backup"
[[ $(sql second "SELECT * FROM names.t JOIN names.u USING (i); CALL names.p()") == $'1\n42' ]] || fail "a database is not whole whose name the server writes in small letters"
[[ $(sql second "SELECT DEFINER FROM information_schema.EVENTS WHERE EVENT_NAME = 'once'") == root@localhost ]] || fail "an event belongs to the plug-in"

# Of two databases that are one to this server the second doesn't come over the first.
sql shop "CREATE DATABASE NAMES; CREATE TABLE NAMES.T (i INT)"
use_server shop
job=Names
backup Full
use_server second
[[ $(end_of_job "$(start_plugin_restore "$jobid" "mysql:F")") == [fE] ]] || fail "a database that isn't restored is not told"
[[ $(sql second "SELECT * FROM names.t") == 1 ]] || fail "a database was restored over another one"

# Neither does a table come over another one.
sql shop "CREATE DATABASE twins; CREATE TABLE twins.T (i INT); CREATE TABLE twins.t (i INT)"
sql second "CREATE DATABASE twins; CREATE TABLE twins.t SELECT 2 AS i"
use_server shop
job=Twins
backup Full
use_server second
[[ $(end_of_job "$(start_plugin_restore "$jobid" "mysql:F")") == [fE] ]] || fail "a table that is lost is not told"
[[ $(sql second "SELECT * FROM twins.t") == 2 ]] || fail "a database was restored that lacks a table"
[[ -z $(find "$dir/data" -name 'mysql_*.*' ! -name mysql_agent.*) ]] || fail "a file of the restore was left behind"
exit 0
