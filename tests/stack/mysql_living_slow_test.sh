#!/usr/bin/env bash
# A database is set back while its application goes on: sessions write to its tables, have read them, and call its procedures.
# Each table comes back as it was saved, and rights stay.
source "$(dirname "$0")/functions.sh"
source "$(dirname "$0")/mysql_functions.sh"
mysql_job Shop "/@MYSQL/shop/[]" >"$dir/etc/more-director.conf"
start_system
start_server shop --log-bin=bin --lock-wait-timeout=1
job=Shop

tables=20
for ((i = 0; i < tables; i++)); do
    echo "CREATE TABLE site.t$i (id INT PRIMARY KEY, what VARCHAR(50)); INSERT INTO site.t$i SELECT seq, REPEAT('saved', 10) FROM site.seq_1_to_3000;"
done >"$work/tables"
mariadb --no-defaults --socket="$work/shop/socket" --user=root <<SQL
CREATE DATABASE site; $(<"$work/tables")
CREATE TABLE site.without_key SELECT seq FROM site.seq_1_to_100;
CREATE SEQUENCE site.ids; CREATE TABLE site.counted (id INT PRIMARY KEY DEFAULT NEXTVAL(site.ids), what VARCHAR(50));
INSERT INTO site.counted (what) SELECT 'saved' FROM site.seq_1_to_3000;
CREATE TABLE site.versions (id INT PRIMARY KEY, what VARCHAR(50)) WITH SYSTEM VERSIONING;
INSERT INTO site.versions SELECT seq, 'first' FROM site.seq_1_to_3000; UPDATE site.versions SET what = 'saved';
CREATE TABLE site.carts (id INT PRIMARY KEY); INSERT INTO site.carts SELECT seq FROM site.seq_1_to_300000;
CREATE TABLE site.items (id INT PRIMARY KEY, FOREIGN KEY (id) REFERENCES site.carts (id) ON DELETE CASCADE);
CREATE TABLE site.now_a_view (id INT PRIMARY KEY); CREATE TABLE site.refers (id INT, FOREIGN KEY (id) REFERENCES site.now_a_view (id));
SET foreign_key_checks = 0; CREATE TABLE site.addresses (town INT, FOREIGN KEY (town) REFERENCES towns.list (id));
CREATE TABLE site.lost (id INT); CREATE TRIGGER site.note AFTER DELETE ON site.items FOR EACH ROW INSERT INTO site.lost VALUES (OLD.id);
CREATE PROCEDURE site.book() SELECT 'booked'; CREATE USER web@localhost; GRANT EXECUTE ON PROCEDURE site.book TO web@localhost;
SQL
backup Full
sql shop "DROP TABLE site.lost" # which a trigger still writes to
sql shop "SET foreign_key_checks = 0; DROP TABLE site.now_a_view; CREATE VIEW site.now_a_view AS SELECT 1 AS id"

# Rows of its own, and of the saved ones the first
write() {
    while [[ -e $work/tables ]]; do
        for ((i = 0; i < tables; i++)); do
            echo "INSERT INTO site.t$i VALUES (1, 'new'), (2000000, 'new') ON DUPLICATE KEY UPDATE what = 'new';"
        done
        echo "INSERT INTO site.counted VALUES (1, 'new') ON DUPLICATE KEY UPDATE what = 'new'; INSERT INTO site.counted (what) VALUES ('new');
            INSERT INTO site.versions VALUES (1, 'new') ON DUPLICATE KEY UPDATE what = 'new';"
    done | mariadb --no-defaults --socket="$work/shop/socket" --user=root --force >/dev/null 2>&1
}
write &
writers=($!)
# Goes on after errors, with its transaction: that carts are missing doesn't keep it from looking for them. At any moment one of
# them has a transaction open.
put_into_carts() {
    while [[ -e $work/tables ]]; do
        echo "START TRANSACTION; INSERT INTO site.items VALUES ($((RANDOM * 9 + $1)));"
        sleep 0.03
        echo "SELECT id FROM site.carts LIMIT 1; COMMIT;"
    done | mariadb --no-defaults --socket="$work/shop/socket" --user=root --force >/dev/null 2>&1
}
for i in {1..8}; do
    put_into_carts $i &
    writers+=($!)
done
wait_for_restore() { # WHAT its session does
    while [[ -e $work/tables ]] && ! sql shop "SELECT 1 FROM information_schema.PROCESSLIST WHERE $1 AND USER = 'backup'" | grep -q 1; do sleep 0.1; done
}
{
    echo "START TRANSACTION; SELECT COUNT(*) FROM site.without_key;"
    wait_for_restore "STATE LIKE '%lock%'"
    sleep 3
} | mariadb --no-defaults --unbuffered --socket="$work/shop/socket" --user=root >"$work/read" &
wait_until 60 "an open transaction" test -s "$work/read"
{ # has written to one table, and then wants the one that it refers to
    echo "START TRANSACTION; UPDATE site.items SET id = id WHERE id = 0; SELECT 'written';"
    wait_for_restore "INFO LIKE '%carts%'"
    echo "SELECT id FROM site.carts LIMIT 1; COMMIT;"
} | mariadb --no-defaults --unbuffered --socket="$work/shop/socket" --user=root >"$work/written" &
wait_until 60 "a transaction" test -s "$work/written"
# A nightly job rebuilds a table that a saved one refers to, and has to wait for somebody who reads it.
sql shop "CREATE DATABASE towns; CREATE TABLE towns.list (id INT PRIMARY KEY); INSERT INTO towns.list SELECT seq FROM towns.seq_1_to_1000000"
sql shop "SET lock_wait_timeout = 1000; ALTER TABLE towns.list FORCE" &
rebuilds() { sql shop "SELECT 1 FROM information_schema.PROCESSLIST WHERE STATE = 'altering table'" | grep -q 1; }
wait_until 60 "a rebuilt table" rebuilds
{
    echo "START TRANSACTION; SELECT id FROM towns.list LIMIT 1;"
    wait_for_restore "STATE LIKE '%lock%' AND INFO LIKE '%towns%'"
} | mariadb --no-defaults --unbuffered --socket="$work/shop/socket" --user=root >"$work/town" &
wait_until 60 "somebody who reads it" test -s "$work/town"
items=$(catalog "SELECT FileIndex FROM File JOIN Filename USING (FilenameId) WHERE JobId = $jobid AND Name = 'site'")
expect_ok "$(start_plugin_restore "$jobid" mysql:F)" "the restore of a database that is written to"
rm "$work/tables"
wait "${writers[@]}" || true
for table in t{0..19} counted versions; do
    [[ $(sql shop "SELECT COUNT(*), SUM(what = 'new') FROM site.$table WHERE id BETWEEN 1 AND 3000") == $'3000\t'[01] ]] || fail "rows of $table are missing"
done
[[ $(sql shop "SELECT COUNT(*) FROM site.without_key") == 100 ]] || fail "rows are double"
[[ $(sql shop "SELECT COUNT(*) FROM site.carts") == 300000 ]] || fail "rows are missing that others refer to"
[[ $(sql shop "SELECT COUNT(*) FROM site.versions FOR SYSTEM_TIME ALL WHERE id > 1") == 5998 ]] || fail "the history differs"
[[ $(mariadb --no-defaults --socket="$work/shop/socket" --user=web -BNe "CALL site.book()") == booked ]] || fail "an account has lost its right to a procedure"

# Where a table can be neither dropped nor emptied nothing is added to it.
sql shop "REVOKE DROP, DELETE ON *.* FROM backup@localhost"
[[ $(end_of_job "$(start_plugin_restore "$jobid" mysql:F)") == [fE] ]] || fail "tables that aren't set back are not told"
[[ $(sql shop "SELECT COUNT(*) FROM site.without_key") == 100 ]] || fail "rows are double after a refused DELETE"
exit 0
