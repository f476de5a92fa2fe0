#!/usr/bin/env bash
# File sets as administrators write them, and what a job saves then.
if [[ ! ${OWN_MOUNTS:-} ]]; then
    # A small disk that no other process sees, and that goes with this test
    own=(unshare --mount)
    ((EUID == 0)) || own+=(--map-root-user)
    "${own[@]}" mount -t tmpfs none /mnt 2>/dev/null || { echo "skipped: mounting isn't allowed here"; exit 77; }
    OWN_MOUNTS=1 exec "${own[@]}" bash "$0"
fi
source "$(dirname "$0")/functions.sh"
clean_up() { umount --lazy "$tree/disk" "$work/gone" || true; }

mkdir -p "$tree"/{disk,site/old,far/home,on}
mount -t tmpfs none "$tree/disk"
touch "$tree"/site/{data,photo,main.o,lib.a,a.txt,'*.txt',old/tar} "$tree"/{disk/file,far/home/letter,on/client,on/director}
mkdir "$tree.quiet" && echo something >"$tree.quiet/note"
ln -s far/home "$tree/home"
ln -s site "$tree/www"

all="site/*.txt site/a.txt site/data site/lib.a site/main.o site/old/tar site/photo"
rest="site/data site/lib.a site/main.o site/old/tar site/photo"
sources="site/*.txt site/a.txt site/data site/old/tar site/photo"
usual="signature = SHA1; aclsupport = yes; xattrsupport = yes; sparse = yes"
names=() ends=() sets=()

# The names of the files and links that are saved, the letter with which the job ends, and the FileSet, in which @ is the tree.
saves() { # NAMES END BLOCKS
    names+=("$1") ends+=("$2") sets+=("${3//@/$tree}")
}

# As the handbook has them
saves "$all disk/file" T "Include { Options { $usual }; File = @/site; File = @/disk }"
saves "disk/file far/home/letter home on/client on/director $sources site/lib.a site/main.o www" T \
    "Include { Options { $usual } File = @; File = @/disk } Exclude { File = @/none }"

# Patterns
saves "$sources" T 'Include { Options { exclude = yes; regexfile = "\.(o|a)$" } File = @/site }'
saves "$sources" T 'Include { Options { exclude = yes; regexfile = "\\.(o|a)$" } File = @/site }'
saves "$sources" T 'Include { Options { exclude = yes; regexfile = \.(o|a)$ } File = @/site }'
saves "site/a.txt $rest" T 'Include { Options { exclude = yes; wildfile = "\*.txt" } File = @/site }'
saves "$rest" T 'Include { Options { exclude = yes; wildfile = "*.txt" } File = @/site }'
saves "site/*.txt site/a.txt" T 'Include { Options { wildfile = "*.txt" } Options { exclude = yes; regexfile = ".*" } File = @/site }'

# Lists that the client makes, and the director
saves "on/client" T 'Include { File = "\|sh -c '"'echo @/on/\$HERE'"'" }'
saves "on/client" T 'Include { File = "\\|sh -c '"'echo @/on/\$HERE'"'" }'
saves "on/director" T 'Include { File = "|sh -c '"'echo @/on/\$HERE'"'" }'

# Folders that have moved
saves "home" W 'Include { File = @/home }'
saves "far/home/letter home" T 'Include { File = @/home; File = @/far }'
saves "home/letter" T 'Include { File = @/home/ }'
behind_links=(${#sets[@]} $((${#sets[@]} + 1)))
saves "home home/letter" T 'Include { File = @/home/; File = @/home }'
saves "www www/old/tar" W 'Include { File = @/www/old; File = @/www }'
saves "home www" T 'Include { File = "|find @ -maxdepth 1 -type l" }'
saves "home www" T 'Include { File = "\|find @ -maxdepth 1 -type l" }'

# A link to a disk whose server has gone: whoever asks for that disk waits without end.
if (: <>/dev/fuse) 2>/dev/null; then
    mkdir "$work/gone"
    ln -s "$work/gone" "$tree.gone"
    exec {server}<>/dev/fuse
    mount -i -t fuse -o "fd=$server,rootmode=40000,user_id=0,group_id=0" none "$work/gone"
    saves "$tree.gone" W 'Include { File = @.gone }'
fi

# Options for all files and for some, in any order
saves "$all disk/file" T \
    'Include { Options { onefs = no } Options { compression = GZIP; wildfile = "*.txt" } File = @ } Exclude { File = @/[fhwo]* }'
saves "$all disk/file" T \
    'Include { Options { compression = GZIP; wildfile = "*.txt" } Options { onefs = no } File = @ } Exclude { File = @/[fhwo]* }'
saves "$all" T \
    'Include { Options { onefs = no; wildfile = "*.txt" } Options { signature = MD5 } File = @ } Exclude { File = @/[fhwo]* }'
saves "$all" T \
    'Include { Options { signature = MD5 } Options { onefs = no; wildfile = "*.txt" } File = @ } Exclude { File = @/[fhwo]* }'

# Kinds of disks
saves "$all" T \
    'Include { Options { exclude = yes; fstype = tmpfs } Options { onefs = no } File = @ } Exclude { File = @/[fhwo]* }'
saves "$all" T \
    'Include { Options { onefs = no } Options { exclude = yes; fstype = tmpfs } File = @ } Exclude { File = @/[fhwo]* }'
saves "$all disk/file" T \
    'Include { Options { onefs = no } Options { exclude = yes; fstype = nfs } File = @ } Exclude { File = @/[fhwo]* }'
saves "site/a.txt" W 'Include { Options { exclude = yes; fstype = tmpfs } File = @/disk; File = @/site/a.txt }'

# Folders that are left out
saves "${all/ site\/old\/tar/}" T 'Include { File = @/site } Exclude { File = @/site/old }'
saves "${all/ site\/old\/tar/}" T 'Include { File = @/site } Exclude { File = @/site/old/ }'
saves "${all/ site\/old\/tar/}" T 'Include { Options { exclude = yes; wilddir = "@/site/old/" } File = @/site }'
saves "${all/ site\/old\/tar/}" T 'Include { File = @/site } Exclude { File = "@/site/*/" }'
saves "far/home/letter home www" T 'Include { File = @ } Exclude { File = @/home/; File = @/site; File = @/disk; File = @/on }'
saves "$all" T 'Include { File = @/site } Exclude { File = site/old }'
saves "site/a.txt $rest" T 'Include { File = @/site } Exclude { File = "@/site/\*.txt" }'
saves "on/director" T 'Include { File = @/on } Exclude { File = "\|sh -c '"'echo @/on/\$HERE'"'" }'
saves "on/client" T 'Include { File = @/on } Exclude { File = "|sh -c '"'echo @/on/\$HERE'"'" }'

# The last one is used again below: reading must not change its folder, which no other one names.
saves "$tree.quiet/note" T 'Include { Options { keepatime = yes } File = @.quiet }'

for i in "${!sets[@]}"; do
    echo "FileSet { Name = Set$i; ${sets[i]} }
Job { Name = Job$i; Type = Backup; Agent Type = file_system; Client = client; FileSet = Set$i; Storage = storage; Pool = Default
  Messages = Standard }"
done >"$dir/etc/more-director.conf"
export STACK_ENV_client="HERE=client" STACK_ENV_director="HERE=director"
start_system

saved_names() { # JOBID
    catalog "SELECT CONCAT(Path, Name) FROM File JOIN Path USING (PathId) JOIN Filename USING (FilenameId)
        WHERE JobId = $1 AND Name <> '' AND FileIndex > 0" | sed "s|^$tree/||" | LC_ALL=C sort | tr '\n' ' '
}

touch -a -d '2001-02-03' "$tree.quiet"{,/note} # so that reading would move it
let_changes_age
for i in "${!sets[@]}"; do jobs[i]=$(start_job "run job=Job$i level=Full yes"); done
wrong=0
for i in "${!sets[@]}"; do
    end=$(end_of_job "${jobs[i]}")
    saved=$(saved_names "${jobs[i]}")
    wanted=$(tr ' ' '\n' <<<"${names[i]}" | LC_ALL=C sort | tr '\n' ' ')
    [[ $saved == "$wanted" && $end == "${ends[i]}" ]] && continue
    printf '%s\n  saves     %s(%s)\n  in place of %s(%s)\n' "${sets[i]//$tree/@}" "$saved" "$end" "$wanted" "${ends[i]}" >&2
    wrong=1
done
((wrong == 0)) || fail "what is saved isn't what the file sets say"

grep -qF 'Warning: No file fits "site/old" in the FileSet' "$dir/log/director.log" || fail "no word on a pattern without a slash"
[[ $(stat -c %x "$tree.quiet"{,/note}) == 2001*2001* ]] || fail "keepatime doesn't keep the access times"
jobid=$(start_job "run job=Job$i level=Incremental yes")
expect_ok "$jobid" "the Incremental with keepatime"
[[ $(catalog "SELECT JobFiles FROM Job WHERE JobId = $jobid") == 0 ]] || fail "keepatime makes files look changed"

# What a file set names behind links comes back, also once somebody has made the link anew.
comes_back() { # JOBIDS FILE
    restore "jobid=$1"
    [[ -f $restored$tree/$2 && ! -L $restored$tree/${2%%/*} ]] || fail "the restore of $1 lacks $2"
}
comes_back "${jobs[behind_links[1]]}" www/old/tar
ln -sfn site "$tree/www"
let_changes_age
jobid=$(start_job "run job=Job${behind_links[1]} level=Incremental yes")
[[ $(end_of_job "$jobid") == W ]] || fail "the Incremental with a link made anew"
comes_back "${jobs[behind_links[1]]},$jobid" www/old/tar
chain=${jobs[behind_links[0]]}
comes_back "$chain" home/letter
for accurate in no yes; do
    ln -sfn far/home "$tree/home"
    let_changes_age
    for level in Incremental VirtualFull Incremental; do
        jobid=$(start_job "run job=Job${behind_links[0]} level=$level accurate=$accurate nextpool=Default yes")
        expect_ok "$jobid" "the $level with a folder behind a link"
        [[ $level == VirtualFull ]] && chain=$jobid || chain+=,$jobid
        comes_back "$chain" home/letter
    done
done
