#!/usr/bin/env bash
# Access control lists, extended attributes and the capabilities of programs come back from a chain of backups, and are in
# force.
source "$(dirname "$0")/functions.sh"
cat >"$dir/etc/more-director.conf" <<CONF
FileSet { Name = Rights; Include { Options { signature = SHA1; aclsupport = yes; xattrsupport = yes }
  File = "<$dir/fileset.list" } }
Job { Name = Exact; Type = Backup; Agent Type = file_system; Client = client; FileSet = Rights; Storage = storage
  Pool = Default; Messages = Standard; Accurate = yes }
CONF

mkdir "$tree/shared"
cp "/bin/true" "$tree/program"
ln "$tree/program" "$tree/again"
printf 'old\n' >"$tree/shared/old"
{
    setfacl -m u:nobody:r,d:u:nobody:rwx,d:g:daemon:r "$tree/shared" &&
        setfattr -n user.note -v "a folder" "$tree/shared" &&
        setcap cap_net_bind_service+ep "$tree/program"
} || exit 77 # not the super-user, or not on this file system
start_system
job=Exact

rights() { # FOLDER
    (cd "$1" && getfacl -R -p -n . && getfattr -R -h -d -m - . | sort && getcap -r .)
}

backup Full
printf 'new\n' >"$tree/shared/new" # has what its folder passes on; the old one, changed too, has nothing
printf 'old, later\n' >"$tree/shared/old"
setcap -r "$tree/program"
setcap cap_chown+p "$tree/program"
backup Incremental
rights "$tree" >"$work/rights"
[[ $(grep -c nobody <(getfacl -R -p "$tree" 2>/dev/null)) == 3 ]] || fail "the lists aren't as expected"

restore "select current"
rights "$restored$tree" | diff "$work/rights" - >&2 || fail "the rights differ"
entries "$tree" >"$work/entries"
expect_same "$work/entries" "$restored$tree" "the tree"
! grep -E 'acl|xattr' "$dir/log/director.log" || fail "there are warnings"
