#!/usr/bin/env bash
# A MySQL server is saved whole and comes back on an empty one; a table comes back under a new database name, the old one
# untouched. Names and data may hold anything, and the password stands nowhere in clear.
source "$(dirname "$0")/functions.sh"
source "$(dirname "$0")/mysql_functions.sh"
{
    mysql_job Shop "/@MYSQL/shop/[--single-transaction]"
    mysql_job Table "/@MYSQL/shop/sla%2Fsh/numbers/[]"
    mysql_job Again "/@MYSQL/shop/again/[--skip-comments]:1" # what stands behind the options counts for nothing
    mysql_job Elsewhere "/@MYSQL/shop/plain/[-qB]"
    mysql_job Cut "/@MYSQL/shop/plain/numbers/[--ignore-table=plain.a:b --where=number<5]"
    mysql_job Both "/@MYSQL/shop/plain/[]" | sed "s|Include {|Include { File = \"$tree\";|; s/Pool = /Accurate = yes; &/"
} >"$dir/etc/more-director.conf"
mkdir -p "$dir/data/mysql_replay.killed" # by a daemon that was killed
echo "$password" | tee "$dir/data/mysql_client.killed" >"$dir/data/mysql_replay.killed/bin.000001"
mkdir "$work/home" # of a host whose settings know few letters, and leave much out of a dump
printf '[client]\ndefault-character-set=latin1\n[mysqldump]\ncompact\n' >"$work/home/.my.cnf"
export STACK_ENV_client="HOME=$work/home"
start_system
sys=1 start_server shop
start_server empty
sql empty "SET GLOBAL sql_mode = CONCAT(@@sql_mode, ',NO_BACKSLASH_ESCAPES')" # by which a text may end elsewhere

# What the tools are called with, the password's file among it.
rm "$tools"/*
for tool in mysqldump mysqladmin mysql mysqlbinlog; do
    printf '#!/bin/sh\necho "$0 $@" >>%q\nexec %q "$@"\n' "$work/calls" "$(command -v "$tool" || command -v mariadb-binlog)" >"$tools/$tool"
    chmod +x "$tools/$tool"
done

names=(plain "with blank" 'back`quote' "quo'te" -dash "sla/sh" "per%2Fcent" BinLogs "größe中")
for name in "${names[@]}"; do
    echo "CREATE DATABASE \`${name//\`/\`\`}\`; USE \`${name//\`/\`\`}\`; CREATE TABLE numbers (number INT PRIMARY KEY, bytes BLOB);
        INSERT INTO numbers SELECT seq, CONCAT(CHAR(0), '\\n\\\\! touch $work/executed\\n', RANDOM_BYTES(200)) FROM seq_1_to_300;"
done | mariadb --no-defaults --default-character-set=utf8mb4 --socket="$work/shop/socket" --user=root
letters=$'SET sql_mode = \'ALLOW_INVALID_DATES\'; CREATE TABLE plain.letters (what TEXT, day DATE) CHARACTER SET utf8mb4;
    INSERT INTO plain.letters VALUES (\'größe 中 😀\', \'2024-02-31\')'
mariadb --no-defaults --default-character-set=utf8mb4 --socket="$work/shop/socket" --user=root -e "$letters"
# What isn't data. The view reads a database and a function that come back after its own.
mariadb --no-defaults --comments --socket="$work/shop/socket" --user=root <<'SQL'
CREATE DATABASE again; CREATE TABLE again.done (at TIMESTAMP); CREATE PROCEDURE again.answer() SELECT 42;
CREATE FUNCTION plain.twice(number INT) RETURNS INT DETERMINISTIC RETURN 2 * number;
CREATE VIEW again.doubled AS SELECT plain.twice(number) AS number FROM plain.numbers;
CREATE USER anna@localhost IDENTIFIED BY 'her own'; GRANT SELECT ON plain.* TO anna@localhost;
CREATE EVENT again.often ON SCHEDULE EVERY 1 SECOND DO INSERT/* that moment */INTO again.done VALUES (NOW());
CREATE TABLE again.prices (id INT PRIMARY KEY, price INT) WITH SYSTEM VERSIONING;
INSERT INTO again.prices VALUES (1, 10), (2, 20); UPDATE again.prices SET price = 11 WHERE id = 1; DELETE FROM again.prices WHERE id = 2;
CREATE DATABASE later; CREATE SEQUENCE later.ids; CREATE TABLE again.counted (id INT PRIMARY KEY DEFAULT NEXTVAL(later.ids), what INT);
INSERT INTO again.counted (what) VALUES (1), (2);
CREATE SEQUENCE again.own; CREATE TABLE again.owned (id INT DEFAULT NEXTVAL(again.own));
CREATE TABLE again.gone (i INT); CREATE VIEW again.broken AS SELECT * FROM again.gone; DROP TABLE again.gone;
-- Views upon views: of an account, of one that is gone, and one that checks rows.
CREATE USER gone@localhost; GRANT SELECT ON again.* TO gone@localhost; CREATE DEFINER=gone@localhost VIEW later.a AS SELECT * FROM again.done; CREATE VIEW later.b AS SELECT * FROM later.a;
GRANT SELECT, UPDATE ON again.* TO anna@localhost; CREATE DEFINER=anna@localhost VIEW again.d AS SELECT * FROM again.prices; CREATE VIEW again.c AS SELECT * FROM again.d WHERE price > 0 WITH CHECK OPTION;
DROP USER gone@localhost;
CREATE TABLE again.foreign_letters (what TEXT) CHARACTER SET cp1250; INSERT INTO again.foreign_letters VALUES (_cp1250 0xC381);
CREATE TABLE again.order (i INT); CREATE TRIGGER again.each BEFORE INSERT ON again.order FOR EACH ROW SET @last = NEW.i; -- words of the language
ALTER DATABASE again CHARACTER SET latin2; -- the dump says that around what was made before
ALTER DATABASE again COMMENT "it's */ here";
SQL
# What a server with the usual settings has taken, or would refuse. Their text is twice as long as the rows.
many_columns=$(printf ', c%s CHAR(100)' {1..100})
sql shop "CREATE DATABASE hard; USE hard; CREATE TABLE large (i INT, b LONGBLOB); INSERT INTO large VALUES (1, REPEAT(CHAR(0), 12000000));
    SET innodb_strict_mode = 0, check_constraint_checks = 0; CREATE TABLE wide (i INT $many_columns) CHARACTER SET latin1;
    CREATE TABLE checked (i INT CHECK (i > 0)); INSERT INTO checked VALUES (0);
    CREATE EVENT endless ON SCHEDULE EVERY 1 YEAR DO SELECT ';;'"
saved=$(sums shop "${names[@]}")
[[ $(wc -l <<<"$saved") == "$((${#names[@]} + 1))" ]] || fail "the test's own tables are missing: $saved"
[[ $(request GD shop) == *'{"strDatabase":"back`quote"}'* ]] || fail "the databases can't be listed"
[[ $(request GT shop strDatabase=plain) == '{"vtTable":[{"strTable":"letters"},{"strTable":"numbers"}]}' ]] || fail "the tables can't be listed"

job=Shop
backup Full
whole=$jobid
sql shop "SET binlog_format = ROW, innodb_strict_mode = 0; USE hard; INSERT INTO large VALUES (2, REPEAT('a', 13000000));
    UPDATE large SET i = 3 WHERE i = 2; CREATE TABLE wider (i INT $many_columns) CHARACTER SET latin1"
backup Incremental
chain=$whole,$jobid
grep -q "JobId $whole: Warning: .*view broken of again isn't saved" "$dir/log/director.log" || fail "nobody hears of a view that isn't saved"
grep -q "JobId $whole: Warning: .*dump of hard lacks its events" "$dir/log/director.log" || fail "nobody hears of events that aren't saved"
grep -q "JobId $whole: Warning: .*again.foreign_letters.what" "$dir/log/director.log" || fail "nobody hears of letters that aren't saved"
sql shop "SET GLOBAL sql_select_limit = 100"
[[ $(end_of_job "$(start_job "run job=Shop level=Full yes")") == [fE] ]] || fail "a server that cuts its answers is saved"
sql shop "SET GLOBAL sql_select_limit = DEFAULT"
job=Table
backup Full
table=$jobid
# Beside the plug-in's items a deleted file is still noticed, and they themselves aren't taken for deleted.
random_files "$tree" 2 100
# Its owner is an account of all hosts: it can be locked.
sql shop "CREATE TABLE plain.without_transactions (i INT) ENGINE=MyISAM; CREATE USER roamer; CREATE DEFINER=roamer@localhost VIEW plain.roamed AS SELECT 1 AS i"
job=Both
backup Full
grep -q "JobId $jobid: .*Writes to plain wait" "$dir/log/director.log" || fail "a database isn't saved as it is at one moment"
rm "$tree/1"
# A view that reads one whose owner is gone can't be locked.
sql shop "CREATE USER gone@localhost; GRANT SELECT ON again.* TO gone@localhost; CREATE VIEW plain.upon_gone AS SELECT * FROM later.b; DROP USER gone@localhost"
backup Incremental
deleted=$(catalog "SELECT Name FROM File JOIN Filename USING (FilenameId) WHERE JobId = $jobid AND FileIndex = 0")
[[ $deleted == 1 ]] || fail "deleted files in the catalog: $deleted"

# The dump would lead elsewhere when it is loaded, or have more rows than it should.
for name in Elsewhere Cut; do
    [[ $(end_of_job "$(start_job "run job=$name level=Full yes")") == [fE] ]] || fail "$name: options are taken that can't be"
done

sql shop "UPDATE \`sla/sh\`.numbers SET bytes = ''"
changed=$(sums shop "${names[@]}")
expect_ok "$(start_plugin_restore "$table" "mysql:F&new na\`me")" "the restore under a new name"
[[ $(sums shop "new na\`me" | cut -f 2) == $(grep -F "sla/sh.numbers" <<<"$saved" | cut -f 2) ]] || fail "the table under a new name differs"
[[ $(sums shop "${names[@]}") == "$changed" ]] || fail "a restore under a new name has changed the old database"

request MI shop strHostIp=localhost strUser=backup strPasswd="$password" "strSocket=$work/empty/socket" "strRunBinPath=$tools" \
    "strLogPath=$work/empty/data" || fail "the instance can't be moved to another server"
expect_ok "$(start_plugin_restore "$chain" "mysql:I&A")" "the restore to an empty server"
[[ $(sums empty hard | wc -l) == 4 && $(sums empty hard) == "$(sums shop hard)" ]] || fail "what another server has taken differs"
[[ $(sql empty "SELECT @@max_allowed_packet") == "$(sql shop "SELECT @@max_allowed_packet")" ]] || fail "a restore has changed a setting for good"
[[ $(sums empty "${names[@]}") == "$saved" ]] || fail "what was restored to an empty server differs"
[[ ! -e $work/executed ]] || fail "a restored row was executed"
[[ $(sql empty "SELECT SUM(number) FROM again.doubled; CALL again.answer()") == $'90300\n42' ]] || fail "a view or a procedure is missing"
views() { sql "$1" "SELECT TABLE_NAME, VIEW_DEFINITION, CHECK_OPTION, DEFINER, SECURITY_TYPE FROM information_schema.VIEWS
    WHERE TABLE_SCHEMA IN ('again', 'later') AND TABLE_NAME != 'broken' ORDER BY 1"; }
[[ $(views empty | wc -l) == 5 && $(views empty) == "$(views shop)" ]] || fail "views on the empty server: $(views empty)"
mariadb --no-defaults --socket="$work/empty/socket" --user=anna --password="her own" -e "SELECT 1 FROM plain.numbers" >/dev/null ||
    fail "a restored account doesn't count"
all_prices="SELECT *, ROW_START, ROW_END FROM again.prices FOR SYSTEM_TIME ALL ORDER BY 1, 2"
[[ $(sql empty "$all_prices" | wc -l) == 3 && $(sql empty "$all_prices") == "$(sql shop "$all_prices")" ]] || fail "the history of a table differs"
[[ $(sql empty "SELECT COUNT(*) FROM again.counted") == 2 ]] || fail "a table is empty whose numbers come from another database"
sets() { sql "$1" "SELECT SCHEMA_NAME, DEFAULT_COLLATION_NAME, SCHEMA_COMMENT FROM information_schema.SCHEMATA WHERE SCHEMA_NAME IN ('again', 'plain', 'copy') ORDER BY 1"; }
[[ $(sets empty) == "$(sets shop)" ]] || fail "the databases' character sets differ: $(sets empty)"
events() { sql empty "SELECT EVENT_SCHEMA, EVENT_NAME, STATUS FROM information_schema.EVENTS ORDER BY 1"; }
[[ $(events) == $'again\toften\tENABLED\nhard\tendless\tENABLED' ]] || fail "events on the empty server: $(events)"

# Of two databases the second one replaces nothing in a common copy.
two=$(catalog "SELECT GROUP_CONCAT(FileIndex) FROM File JOIN Filename USING (FilenameId) WHERE JobId = $whole AND Name IN ('plain', 'with blank')")
[[ $(end_of_job "$(items=$two start_plugin_restore "$whole" "mysql:F&both")") == [fE] ]] || fail "a table that doesn't go to a copy is not told"
[[ $(sums empty both | cut -f 2) == "$(grep "^plain" <<<"$saved" | cut -f 2)" ]] || fail "two databases are mixed in a copy"

# Who asks for what is missing gets no more.
sql empty "INSERT INTO plain.numbers VALUES (0, ''); DROP DATABASE \`with blank\`"
[[ $(end_of_job "$(replace=never start_plugin_restore "$whole" mysql:F)") == [fE] ]] || fail "a database that isn't set back is not told"
[[ $(sql empty "SELECT bytes FROM plain.numbers WHERE number = 0" | wc -l) == 1 ]] || fail "replace=never has set a database back"
[[ $(sums empty "with blank") == "$(grep -F "with blank" <<<"$saved")" ]] || fail "a missing database hasn't come back"

# The events of a copy don't run beside the original ones, and its triggers are its own. Nobody can lock a view whose owner is gone.
sql empty "CREATE USER gone@localhost; GRANT SELECT ON again.* TO gone@localhost; CREATE DEFINER=gone@localhost VIEW again.e AS SELECT id FROM again.prices; DROP USER gone@localhost;
    CREATE TABLE again.without_transactions (i INT) ENGINE=MyISAM;
    CREATE VIEW again.two AS SELECT p.price FROM again.prices p JOIN plain.numbers n ON n.number = p.id"
job=Again
backup Full
sql empty "DROP TRIGGER again.each; UPDATE again.prices SET price = 12"
sql empty "ALTER DATABASE again CHARACTER SET utf8mb4"
expect_ok "$(start_plugin_restore "$jobid" "mysql:F&copy")" "the restore of a copy"
[[ $(sets empty) == $'again\tutf8mb4_general_ci\tit\'s */ here\ncopy\tlatin2_general_ci\tit\'s */ here\nplain'* ]] || fail "character sets beside a copy: $(sets empty)"
[[ $(events) == $'again\toften\tENABLED\ncopy\toften\tDISABLED\nhard\tendless\tENABLED' ]] || fail "events beside a copy: $(events)"
[[ $(sql empty "SELECT TRIGGER_SCHEMA, TRIGGER_NAME FROM information_schema.TRIGGERS WHERE TRIGGER_SCHEMA IN ('again', 'copy')") == $'copy\teach' ]] ||
    fail "a copy's trigger isn't its own"
[[ $(sql empty "SELECT SUM(number) FROM copy.doubled; CALL copy.answer()") == $'90300\n42' ]] || fail "a view or a procedure is missing in the copy"
[[ $(sql empty "SELECT * FROM copy.two") == 11 ]] || fail "a view of the copy reads the original database"
[[ $(sql empty "SELECT COLUMN_DEFAULT FROM information_schema.COLUMNS WHERE TABLE_SCHEMA = 'copy' AND COLUMN_NAME = 'id' AND TABLE_NAME = 'owned'") == \
    'nextval(`copy`.`own`)' ]] || fail "the copy takes its numbers from the original database"

[[ $(wc -l <"$work/calls") -ge 20 ]] || fail "the tools' calls were not seen"
secret=$(grep -rlF -e "$password" "$work/calls" "$dir/log" "$dir/working" "$dir/data") && fail "the password stands in $secret"
[[ -z $(find "$dir/data" -name 'mysql_client*' -o -name 'mysql_replay*') ]] || fail "a password file or a log was left behind"
catalog "SELECT LogText FROM Log" | grep -F "$password" && fail "the password stands in the catalog"
exit 0
