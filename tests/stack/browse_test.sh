#!/usr/bin/env bash
# A program browses the saved files of a chain of jobs, folder by folder: at each job it finds what was there then, and
# nothing else. What it chooses comes back.
source "$(dirname "$0")/functions.sh"
cat >"$dir/etc/more-director.conf" <<'CONF'
Job { Name = Exact; Type = Backup; Agent Type = file_system; Client = client; FileSet = Listed; Storage = storage
  Pool = Default; Messages = Standard; Accurate = yes }
CONF
start_system
job=Exact

ask() { # COMMAND ...
    console "$@" | { grep -avE '^(Using Catalog ".*"|You have messages\.)$' || true; }
}

expect() { # WHAT EXPECTED GOT
    [[ $3 == "$2" ]] || fail "$1: $3"
}

# Every path in and below a folder, as a program finds them that goes from folder to folder, four entries at a time.
# Names may hold any byte but a line's end.
walk() { # JOBIDS PATHID PATH
    local offset row kind name place="jobid=$1 pathid=$2 limit=4" pages=()
    for offset in 0 4 8; do pages+=(".bvfs_lsfiles $place offset=$offset" ".bvfs_lsdirs $place offset=$offset"); done
    ask "${pages[@]}" | grep -avP '\t\.\.?$' >"$work/rows$2" || true
    while IFS=$'\t' read -r row kind _ _ _ name; do
        printf '%s\n' "$3$name"
        [[ $kind != 0 ]] || walk "$1" "$row" "$3$name"
    done <"$work/rows$2"
}

save() { # LEVEL
    backup "$1"
    find "$tree" -mindepth 1 -printf '%P%y\n' | sed 's|d$|/|; s|[a-z]$||' | LC_ALL=C sort >"$work/state$jobid"
    ids+=("$jobid")
}

ids=()
mkdir -p "$tree"/{a/b/c,goes/deep,"name with 'quotes' and %_",many}
for name in {1..7} $'latin-\xe9\xff' 'with "quotes"' 'back\slash'; do printf '%s\n' "$name" >"$tree/many/$name"; done
mkdir "$tree/many/"{p,q,r,s}
printf 'first\n' >"$tree/changes"
printf 'x\n' >"$tree/goes/deep/file"
printf 'x\n' >"$tree/a/b/c/file"
printf 'x\n' >"$tree/name with 'quotes' and %_/inside"
ln -s nowhere "$tree/dangling"
save Full
rm -r "$tree/goes" "$tree/many/3" "$tree/many/q"
printf 'second\n' >"$tree/changes"
printf 'new\n' >"$tree/a/new"
save Incremental
mkdir "$tree/goes"
save Incremental

[[ ! $(ask .bvfs_update) ]] || fail "the update says something"
for id in "${ids[@]}"; do
    chain=$(ask ".bvfs_get_jobids jobid=$id")
    expect "the chain of $id" "$(seq -s , "${ids[0]}" "$id")" "$chain"
    path=$(ask ".bvfs_lsdirs jobid=$chain path=$tree/" | head -n 1)
    expect "the folder itself" . "$(cut -f 6 <<<"$path")"
    walk "$chain" "${path%%$'\t'*}" "" | LC_ALL=C sort >"$work/browsed"
    diff "$work/state$id" "$work/browsed" || fail "browsing at JobId $id finds another tree"
done
expect "the root" / "$(ask ".bvfs_lsdirs jobid=$chain path=" | tail -n 1 | cut -f 6)"
expect "an unknown folder" "" "$(ask ".bvfs_lsfiles jobid=$chain path=/nowhere/")"
expect "no jobs" "Can't find jobid, pathid or path argument" "$(ask ".bvfs_lsdirs path=/")"
expect "a pattern" "5 6 7" "$(ask ".bvfs_lsfiles jobid=$chain path=$tree/many/ pattern=[5-9]" | cut -f 6 | xargs)"

# The versions of a file, newest last, and where they lie
IFS=$'\t' read -r folder name _ <<<"$(ask ".bvfs_lsfiles jobid=$chain path=$tree/ filename=changes")"
ask ".bvfs_versions pathid=$folder fnid=$name client=$client" >"$work/versions"
expect "the versions" "${ids[0]} ${ids[1]}" "$(head -n 2 "$work/versions" | cut -f 4 | xargs)"
old=$(head -n 1 "$work/versions" | cut -f 3)
expect "the volume" $'Volume-0001\t0' "$(ask ".bvfs_get_volumes fileid=$old")"

# A choice of an old version and two folders comes back.
folder_id() { ask ".bvfs_lsdirs jobid=$chain path=\"$tree/$1/\"" | head -n 1 | cut -f 1; }
chosen="fileid=$old dirid=$(folder_id many),$(folder_id "name with 'quotes' and %_")"
expect "a wrong table" "Can't create restore list" "$(ask ".bvfs_restore path=b2x jobid=$chain $chosen")"
expect "half a link" "Can't create restore list" "$(ask ".bvfs_restore path=b23 jobid=$chain hardlink=1,2,3")"
expect "the choice" OK "$(ask ".bvfs_restore path=b2123 jobid=$chain $chosen")"
restore "file=?b2123"
rm -r "$tree/a" "$tree/goes" "$tree/dangling"
printf 'first\n' >"$tree/changes"
diff -r "$tree" "$restored$tree" || fail "the choice came back otherwise"
ask ".bvfs_cleanup path=b2123"
expect "tables left behind" "" "$(catalog "SHOW TABLES LIKE '%b2%'")"

lstat=$(head -n 1 "$work/versions" | cut -f 5)
grep -qx "st_size=6" < <(ask ".bvfs_decode_lstat lstat=\"$lstat\"") || fail "the attributes can't be read"
expect "wrong attributes" "Can't accept = in lstat" "$(ask '.bvfs_decode_lstat lstat="A="')"
expect "clearing" OK "$(ask ".bvfs_clear_cache yes")"
