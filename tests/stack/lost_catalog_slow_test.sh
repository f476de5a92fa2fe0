#!/usr/bin/env bash
# The catalog's server is gone with all its files. What the README tells an administrator brings the catalog back from the
# volumes, and every backup with it; the next jobs go on from there.
source "$(dirname "$0")/functions.sh"
saved=$work/catalog
mkdir "$saved"
cat >"$dir/etc/more-director.conf" <<CONF
FileSet { Name = Catalog; Include { Options { signature = SHA1 }; File = "$saved/catalog.sql" } }
Job { Name = Catalog; Type = Backup; Agent Type = file_system; Level = Full; Client = client; FileSet = Catalog; Storage = storage
  Pool = Default; Messages = Standard; Write Bootstrap = "$work/catalog.bsr"
  Run Before Job = "/bin/sh -c 'mariadb-dump --no-defaults --socket=$dir/database/socket --user=root dozuze >$saved/catalog.sql'" }
CONF
for name in First Second; do
    echo "Job { Name = $name; Type = Backup; Agent Type = file_system; Level = Full; Client = client; FileSet = Listed; Storage = storage
      Pool = Default; Messages = Standard; Write Bootstrap = \"|$work/keep_newest\" }"
done >>"$dir/etc/more-director.conf"
start_system

random_files "$tree" 20 30000
ln "$tree/3" "$tree/link"
backup Full
let_changes_age # the last backup here counts what it saves again
echo "changed" >"$tree/5"
backup Incremental
entries "$tree" >"$work/state"
expect_ok "$(start_job "run job=Catalog yes")" "the backup of the catalog"
[[ -s $work/catalog.bsr ]] || fail "there is no bootstrap file"

# A new server, with a catalog that knows nothing.
kill_daemon director
"$top/tests/stack/database" down "$dir/database"
"$top/tests/stack/database" up "$dir/database" >"$dir/log/database.log" 2>&1 || fail "no new database"
password=$(sed -n 's/^Catalog .*DB Password = "\([^"]*\)".*/\1/p' "$dir/etc/director.conf")
mariadb --no-defaults --socket="$catalog_socket" --user=root -e "ALTER USER 'dozuze'@'localhost' IDENTIFIED BY '$password'"
rm "$saved/catalog.sql"
start_daemon director
expect_ok "$(start_job "run job=Restore restoreclient=$client bootstrap=$work/catalog.bsr where=/ yes")" "the restore of the catalog"
[[ -s $saved/catalog.sql ]] || fail "the catalog's dump isn't back"

kill_daemon director
mariadb --no-defaults --socket="$catalog_socket" --user=root dozuze <"$saved/catalog.sql" || fail "the dump can't be loaded"
start_daemon director
restore "fileset=Listed select current"
expect_same "$work/state" "$restored$tree" "the tree out of the catalog that came back"
(($(catalog "SELECT VolReadTime > 0 FROM Media"))) || fail "the catalog isn't told that the volume was read"

# The volume holds more than this catalog knows of: the next jobs write behind it.
echo "and on" >"$tree/6"
jobid=$(start_job "run job=$job level=Incremental yes")
[[ $(end_of_job "$jobid") == [TW] ]] || fail "the first backup afterwards failed"
(($(catalog "SELECT COUNT(*) FROM File WHERE JobId=$jobid AND FileIndex>0") <= 4)) || fail "it doesn't build on the earlier ones"
entries "$tree" >"$work/state"
restore "fileset=Listed select current"
expect_same "$work/state" "$restored$tree" "the tree after the next backup"

# Of two jobs that end at the same time the later one leaves its bootstrap file, however slow the other one is.
cat >"$work/keep_newest" <<SCRIPT
#!/bin/sh
mkdir "$work/begun" 2>/dev/null && while test -e "$work/wait"; do sleep 0.05; done
exec cat >"$work/newest.bsr"
SCRIPT
chmod +x "$work/keep_newest"
touch "$work/wait"
first=$(start_job "run job=First yes")
wait_until 60 "the first bootstrap file" test -d "$work/begun"
second=$(start_job "run job=Second yes")
has_ended() { [[ $(catalog "SELECT JobStatus FROM Job WHERE JobId=$second") == T ]]; }
wait_until 60 "the end of the second job" has_ended
sleep 1 # long enough for a program that doesn't wait for its turn
rm "$work/wait"
expect_ok "$first" "the first of two jobs"
expect_ok "$second" "the second of two jobs"
grep -q -- "- Second\." "$work/newest.bsr" || fail "an older bootstrap file has taken the place of a newer one"
