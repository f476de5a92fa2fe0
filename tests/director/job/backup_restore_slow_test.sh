#!/usr/bin/env bash
# The whole system with its real daemons: a tree is saved, changed, saved again and restored from the bootstrap files
# that the jobs left behind; a Full over a base job takes only what is new.
set -euo pipefail
top=$(cd "$(dirname "$(readlink -f "$0")")/../../.." && pwd)
dir=$(mktemp -d "${TMPDIR:-/tmp}/backup.XXXXXX")
trap '"$top/tests/stack/down" "$dir" >/dev/null 2>&1 || true; rm -rf "$dir"' EXIT
fail() {
    echo "$1" >&2
    cat "$dir"/log/director.log >&2
    exit 1
}

mkdir "$dir/etc"
common='Agent Type = file_system; Client = client; Storage = storage; Pool = Default; Messages = Standard; Priority = 10'
cat >"$dir/etc/more-director.conf" <<CONF
FileSet { Name = Based
  Include { Options { Signature = SHA1; Base Job = pmugs1; Accurate = mcs }; File = "<$dir/fileset.list" } }
Job { Name = Chain; Type = Backup; Level = Incremental; $common; FileSet = Listed; Accurate = yes
  Write Bootstrap = "$dir/chain.bsr" }
Job { Name = Base; Type = Backup; Level = Base; $common; FileSet = Based }
Job { Name = OnBase; Type = Backup; Level = Full; $common; FileSet = Based; Accurate = yes; Base = Base
  Write Bootstrap = "|tee $dir/onbase.bsr" }
Job { Name = FromBase; Type = Restore; $common; FileSet = Based; Where = "$dir/based"; Bootstrap = "$dir/onbase.bsr" }
Job { Name = FromChain; Type = Restore; $common; FileSet = Listed; Where = "$dir/restore"; Bootstrap = "$dir/chain.bsr" }
CONF
STACK_DAEMONS="storage client" "$top/tests/stack/up" "$dir"
source "$dir/env"

run() { # JOB: runs it and waits for its end
    (cd "$dir/bin" && timeout 60 ./duvezederevu -f -c "$dir/etc/director.conf" -r "$1" >"$dir/log/$1.out" 2>&1) ||
        fail "$1 didn't run"
    local status
    status=$(sql "SELECT JobStatus FROM Job ORDER BY JobId DESC LIMIT 1")
    [[ $status == T ]] || fail "$1 ended with $status"
}
sql() { mariadb --no-defaults --user=root --socket="$catalog_socket" -N "$catalog_db" -e "$1"; }
# What must come back besides the contents; times only of files, in the seconds that the catalog keeps.
listing() { (cd "$1" && find . -printf '%P %y %m %U:%G %l ' \( -type f -printf '%n %s %Ts\n' -o -printf '\n' \) | sort); }

tree=$dir/tree
mkdir -p "$tree/sub dir/empty"
head -c 5000000 /dev/urandom >"$tree/big"
truncate -s 3000000 "$tree/sparse"
echo one >"$tree/sub dir/changes"
echo two >"$tree/goes"
printf odd >"$tree/"$'odd\t"name'"'é"
: >"$tree/nothing"
ln "$tree/big" "$tree/sub dir/hard"
ln -s nowhere "$tree/link"
chmod 4711 "$tree/nothing"
touch -d '2001-02-03 04:05:06' "$tree/goes" "$tree/sparse"
echo "$tree" >"$dir/fileset.list"

run Chain # becomes a Full
run FromChain
diff <(listing "$tree") <(listing "$dir/restore$tree") || fail "the tree came back changed"
diff -r --no-dereference "$tree" "$dir/restore$tree" || fail "contents came back changed"

sleep 1 # the catalog counts in seconds
rm "$tree/goes"
echo more >>"$tree/sub dir/changes"
cp -p "$tree/sparse" "$tree/old but new"
run Chain
[[ $(sql "SELECT Filename.Name FROM File JOIN Filename USING (FilenameId) JOIN Job USING (JobId) WHERE Level='I' AND FileIndex=0") == goes ]] ||
    fail "the incremental doesn't know what is gone"
rm -rf "$dir/restore$tree"
run FromChain
rm "$dir/restore$tree/goes" # a bootstrap file only adds
diff -r --no-dereference "$tree" "$dir/restore$tree" || fail "the chain came back changed"

echo "the base job's own" >"$tree/goes"
run Base
rm "$tree/goes"
echo new >"$tree/new"
run OnBase
saved="FROM File JOIN Filename USING (FilenameId) JOIN Job USING (JobId) WHERE Job.Name='OnBase'"
[[ $(sql "SELECT Filename.Name $saved AND Filename.Name<>''") == new ]] || fail "the Full saved what its base job has"
[[ $(sql "SELECT (SELECT COUNT(*) $saved)+(SELECT COUNT(*) FROM BaseFiles)") == $(find "$tree" -printf x | wc -c) ]] ||
    fail "the Full and its base job lack files"
run FromBase
diff -r --no-dereference "$tree" "$dir/based$tree" || fail "the bootstrap of a Full doesn't hold just what it took from its base job"
