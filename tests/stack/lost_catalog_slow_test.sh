#!/usr/bin/env bash
# The catalog's server is gone with all its files. What the README tells an administrator brings the catalog back from the
# volumes, and every backup with it, whatever jobs run meanwhile; the next ones go on from there.
source "$(dirname "$0")/functions.sh"
saved=$work/catalog
mkdir "$saved"
cat >"$dir/etc/more-director.conf" <<CONF
Pool { Name = Small; Pool Type = Backup; Label Format = "\${Client}"; Storage = storage; Recycle = yes; Auto Prune = yes
  Volume Retention = 365 days; Maximum Volume Bytes = 1 MB }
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
backup Full pool=Small
let_changes_age # the last backup here counts what it saves again
echo "changed" >"$tree/5"
backup Incremental pool=Small
entries "$tree" >"$work/state"
expect_ok "$(start_job "run job=Catalog yes")" "the backup of the catalog"
[[ -s $work/catalog.bsr ]] || fail "there is no bootstrap file"

# What the dump doesn't know, for a file that names its volumes. More of them than a job may fail to mount.
save_unknown() { # NAME; needs $jobid
    catalog "SELECT DISTINCT CONCAT('Volume=\"', VolumeName, '\"\nMediaType=\"Disk\"\nVolSessionId=', VolSessionId,
        '\nVolSessionTime=', VolSessionTime) FROM JobMedia JOIN Job USING (JobId) JOIN Media USING (MediaId) WHERE JobId=$jobid
        ORDER BY MediaId" >"$work/$1.bsr"
    entries "$tree" >"$work/$1.state"
}
restore_unknown() { # NAME
    expect_ok "$(start_job "run job=Restore restoreclient=$client bootstrap=$work/$1.bsr where=$work/back.$1 yes")" "the restore of $1"
    expect_same "$work/$1.state" "$work/back.$1$tree" "$1"
}
echo "behind the dump" >"$tree/7"
backup Full pool=Small
save_unknown newest
(($(catalog "SELECT COUNT(DISTINCT MediaId) FROM JobMedia WHERE JobId=$jobid") > 5)) || fail "too few volumes"

# A new server, with a catalog that knows nothing. The next backups don't wait for the old one.
kill_daemon director
"$top/tests/stack/database" down "$dir/database"
"$top/tests/stack/database" up "$dir/database" >"$dir/log/database.log" 2>&1 || fail "no new database"
password=$(sed -n 's/^Catalog .*DB Password = "\([^"]*\)".*/\1/p' "$dir/etc/director.conf")
mariadb --no-defaults --socket="$catalog_socket" --user=root -e "ALTER USER 'dozuze'@'localhost' IDENTIFIED BY '$password'"
mv "$work/catalog.bsr" "$work/lost.bsr"
start_daemon director
echo "meanwhile" >"$tree/8"
backup Full pool=Small
save_unknown meanwhile
expect_ok "$(start_job "run job=Catalog yes")" "the backup of the new catalog"
expect_ok "$(start_job "run job=Restore restoreclient=$client bootstrap=$work/lost.bsr where=$work/returned yes")" "the restore of the catalog"
[[ -s $work/returned$saved/catalog.sql ]] || fail "the catalog's dump isn't back"

kill_daemon director
mariadb --no-defaults --socket="$catalog_socket" --user=root dozuze <"$work/returned$saved/catalog.sql" || fail "the dump can't be loaded"
catalog "UPDATE Media SET Recycle=0; ALTER TABLE Job AUTO_INCREMENT=100000"
start_daemon director
restore "fileset=Listed select current"
expect_same "$work/state" "$restored$tree" "the tree out of the catalog that came back"
(($(catalog "SELECT MAX(VolReadTime > 0) FROM Media"))) || fail "the catalog isn't told that the volume was read"

# The last volume holds more than this catalog knows of: the next jobs write behind it.
let_changes_age
echo "and on" >"$tree/6"
jobid=$(start_job "run job=$job level=Incremental pool=Small yes")
[[ $(end_of_job "$jobid") == [TW] ]] || fail "the first backup afterwards failed"
(($(catalog "SELECT COUNT(*) FROM File WHERE JobId=$jobid AND FileIndex>0") <= 6)) || fail "it doesn't build on the earlier ones"
entries "$tree" >"$work/state"
backup Full pool=Small # on new volumes: the names are taken
restore "fileset=Listed select current"
expect_same "$work/state" "$restored$tree" "the tree after the next backups"
restore_unknown newest
restore_unknown meanwhile

# In the end somebody doesn't need them any more.
unknown=$(catalog "SELECT VolumeName FROM Media WHERE VolStatus='Error' ORDER BY MediaId LIMIT 1")
console "purge volume=$unknown" >/dev/null
catalog "UPDATE Media SET Recycle=1"
backup Full pool=Small
[[ $(catalog "SELECT VolStatus IN ('Append','Full') FROM Media WHERE VolumeName='$unknown'") == 1 ]] || fail "$unknown isn't used again"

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
