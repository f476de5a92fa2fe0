#!/usr/bin/env bash
# A statement that a server refuses costs a restore that statement alone: it is named, and the restore ends as failed, but all
# behind it is there, from the dumps and from the logs. Each case has a database of its own, and all share one restore.
source "$(dirname "$0")/functions.sh"
source "$(dirname "$0")/mysql_functions.sh"
mysql_job Shop "/@MYSQL/shop/[]" >"$dir/etc/more-director.conf"
start_system
start_server shop
start_server other

names=() before=() later=() there=() queries=() expected=() missing=()
# What is in the database by the Full, what happens until the Incremental, what stands on the other server already, what is asked
# there in the end, with the answer (none: that of the saved server) and what the restore calls missing.
add() { # DATABASE BEFORE LATER THERE QUERY [ANSWER [MISSING]]
    names+=("$1") before+=("$2") later+=("$3") there+=("$4") queries+=("$5") expected+=("${6:-}") missing+=("${7:-}")
}
# No database can be made where a link leads nowhere. What is refused then holds a line that looks like an error.
add refused "CREATE TABLE stray (i INT); INSERT INTO stray VALUES (1)" "CREATE DATABASE refused_later; USE refused_later; CREATE TABLE stray (t TEXT); INSERT INTO stray VALUES ('
ERROR 5: a log of somebody
')" \
    "DROP DATABASE refused" "SELECT COUNT(*) FROM information_schema.TABLES WHERE TABLE_NAME = 'stray'" 0 "CREATE DATABASE refused_later"
add places "CREATE TABLE a SELECT 1 AS i; CREATE TABLE b (i INT PRIMARY KEY) WITH SYSTEM VERSIONING; INSERT INTO b VALUES (1), (2);
        SET system_versioning_alter_history = KEEP; DELETE FROM b WHERE i = 2;
        ALTER TABLE b ADD COLUMN place POINT NOT NULL, ADD COLUMN \`o'd \`\`name\` POLYGON NOT NULL COMMENT 'it''s, NOT NULL';
        INSERT INTO b VALUES (3, POINT(1, 2), ST_GEOMFROMTEXT('POLYGON((0 0, 1 0, 1 1, 0 0))'));
        CREATE TRIGGER own BEFORE INSERT ON b FOR EACH ROW SET NEW.i = NEW.i + 10;
        CREATE TABLE measured (place POINT NOT NULL, x DOUBLE AS (ST_X(place)) STORED, SPATIAL INDEX (place)); INSERT INTO measured (place) VALUES (POINT(3, 4));
        CREATE TABLE c SELECT 1 AS i; CREATE VIEW d AS SELECT * FROM c" \
    "INSERT INTO a VALUES (2); INSERT INTO b VALUES (4, POINT(5, 6), ST_GEOMFROMTEXT('POLYGON((0 0, 1 0, 1 1, 0 0))'))" "" \
    "SELECT i, HEX(place), HEX(\`o'd \`\`name\`), ROW_END FROM b FOR SYSTEM_TIME ALL ORDER BY i; SELECT HEX(place), x FROM measured; SELECT * FROM a; SELECT * FROM d; SHOW CREATE TABLE b"
add dead_trigger "CREATE TABLE t SELECT 1 AS a, 2 AS b; CREATE TRIGGER dead BEFORE UPDATE ON t FOR EACH ROW SET NEW.b = 1; ALTER TABLE t DROP b;
        CREATE VIEW v AS SELECT * FROM t" "INSERT INTO t VALUES (5)" "" "SELECT * FROM v" "" "TRIGGER dead"
add dead_default "CREATE SEQUENCE s; CREATE TABLE a (i INT DEFAULT (NEXTVAL(s) + 1) COMMENT 'x', j INT DEFAULT 5); INSERT INTO a VALUES (1, 1), (2, 1); DROP SEQUENCE s; CREATE TABLE b SELECT 1 AS i" \
    "START TRANSACTION; INSERT INTO b VALUES (2); DELETE FROM a WHERE i = 1; INSERT INTO b VALUES (3); COMMIT" "" \
    "SELECT * FROM a; SELECT * FROM b" "" "CREATE TABLE \`a\`"
add now_a_view "CREATE TABLE orders SELECT 1 AS i; CREATE TABLE p SELECT 1 AS i" "INSERT INTO orders VALUES (2)" \
    "CREATE TABLE orders_new SELECT 5 AS i; CREATE VIEW orders AS SELECT * FROM orders_new" "SELECT * FROM orders; SELECT * FROM p; SELECT * FROM orders_new" $'1\n2\n1\n5'
add own_role "CREATE TABLE t (i INT)" "CREATE ROLE boss; SET DEFAULT ROLE boss; GRANT PROXY ON backup@localhost TO root@localhost; INSERT INTO t VALUES (1)" "" \
    "SELECT * FROM t" "" "SET DEFAULT ROLE"
add gone_database "CREATE TABLE t (i INT); CREATE TABLE u (i INT)" "DROP TABLE IF EXISTS gone.t, t; INSERT INTO u VALUES (1)" "" "SHOW TABLES; SELECT * FROM u"
add small_images "CREATE SEQUENCE s; CREATE TABLE t (i INT)" "SET binlog_format = ROW, binlog_row_image = MINIMAL; DO NEXTVAL(s); INSERT INTO t VALUES (1)" "" \
    "SELECT * FROM t" "" "out of range value"

all() { # SERVER STATEMENTS ...: each in the database of its case
    local server=$1 i=0 text=
    shift
    for text; do
        sql "$server" "CREATE DATABASE IF NOT EXISTS ${names[i]}; USE ${names[i]}; $text"
        ((++i))
    done
}
job=Shop
all shop "${before[@]}"
backup Full
full=$jobid
all shop "${later[@]}"
backup Incremental
all other "${there[@]/%/;}"
ln -s nowhere/at/all "$work/other/data/refused"
ln -s nowhere/at/all "$work/other/data/refused_later"
let_changes_age
request MI shop strHostIp=localhost strUser=backup strPasswd="$password" "strSocket=$work/other/socket" "strRunBinPath=$tools" \
    "strLogPath=$work/other/data" || fail "the instance can't be moved to another server"
id=$(start_plugin_restore "$full,$jobid" "mysql:I&A")
[[ $(end_of_job "$id") == [fE] ]] || fail "a restore that lacks something isn't shown as failed"
told=$(sed -n "/JobId $id: /,\$p" "$dir/log/director.log")
rm "$work/other/data/refused" "$work/other/data/refused_later"
for i in "${!names[@]}"; do
    answer=$(sql other "USE ${names[i]/%refused/mysql}; ${queries[i]}") || fail "${names[i]}: no answer"
    wanted=${expected[i]:-$(sql shop "USE ${names[i]}; ${queries[i]}")}
    [[ $answer == "$wanted" ]] || fail "${names[i]}: there is $answer"$'\n'"in the place of $wanted"
    [[ ! ${missing[i]} || $told == *"${missing[i]}"* ]] || fail "${names[i]}: nobody hears what is missing"
done
exit 0
