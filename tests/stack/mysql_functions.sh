# Servers to be backed up, for the tests of the MySQL plug-in. Source it behind functions.sh.
password='p&w$`"'\''\#1' # of the plug-in's account; it must stand nowhere in clear
tools=$work/tools
mkdir -p "$tools"
for tool in mysqldump mysqladmin mysql; do ln -sf "$(command -v "$tool")" "$tools/$tool"; done
ln -sf "$(command -v mysqlbinlog || command -v mariadb-binlog)" "$tools/mysqlbinlog"
servers=()

clean_up() { for name in "${servers[@]}"; do stop_server "$name"; done; }

stop_server() { # NAME
    local pid
    pid=$(cat "$work/$1/pid" 2>/dev/null) || return 0
    while [[ /proc/$pid/cwd -ef $work/$1/data ]]; do
        kill -KILL "$pid" 2>/dev/null || true
        sleep 0.05
    done
}

run_server() { # NAME [OPTION ...]
    local folder=$work/$1
    shift
    TMPDIR=$folder/tmp mariadbd --no-defaults --user="$(id -un)" --datadir="$folder/data" --socket="$folder/socket" \
        --pid-file="$folder/pid" --tmpdir="$folder/tmp" --skip-networking --innodb-flush-log-at-trx-commit=2 \
        --innodb-buffer-pool-size=64M --server-id=1 "$@" >>"$folder/log" 2>&1 </dev/null &
    disown # its end is no news
    wait_until 120 "the start of a server" mariadb-admin --no-defaults --socket="$folder/socket" --user=root ping
}

# An empty server with binary logs, which the plug-in knows by that name. Its database "sys" stays only with $sys: the views in
# it take most of a restore's time.
start_server() { # NAME [OPTION ...]
    local folder=$work/$1 options=("${@:2}")
    ((${#options[@]})) || options=(--log-bin=bin)
    mkdir -p "$folder/tmp"
    cp -r --sparse=always "$(ls -td "$top"/build/database/*/ | head -n 1)" "$folder/data"
    servers+=("$1")
    run_server "$1" "${options[@]}"
    [[ ${sys:-} ]] || sql "$1" "DROP DATABASE sys"
    sql "$1" "DROP DATABASE dozuze; DROP USER dozuze@localhost;
        CREATE USER backup@localhost IDENTIFIED BY '${password//[\'\\]/\\&}'; GRANT ALL ON *.* TO backup@localhost WITH GRANT OPTION"
    request AI "$1" strHostIp=localhost strUser=backup strPasswd="$password" "strSocket=$folder/socket" "strRunBinPath=$tools/" \
        strPort=0 strCode=utf8 "strLogPath=$folder/data" >/dev/null || fail "$1 can't be registered"
}

sql() { # NAME STATEMENT
    mariadb --no-defaults --socket="$work/$1/socket" --user=root --batch --raw --skip-column-names -e "$2"
}

# A browse request of the management console.
request() { # TYPE NAME [MEMBER=VALUE ...]
    ask_client 2 "agenttype=M,msg=$(perl -e 'use strict; my ($type, $name) = splice @ARGV, 0, 2;
        sub text { my $text = shift; $text =~ s/(["\\])/\\$1/g; "\"$text\"" }
        print "{\"strOperType\":", text($type), ",\"strName\":", text($name);
        for (@ARGV) { my ($member, $value) = split /=/, $_, 2; print ",", text($member), ":", text($value) }
        print "}"' "$@")"
}

# A job that backs up what a plug-in line names.
mysql_job() { # NAME LINE
    cat <<CONF
FileSet { Name = "$1"; Include { Options { signature = SHA1 }; Plugin = "mysql:$2" } }
Job { Name = "$1"; Type = Backup; Agent Type = file_system; Client = client; FileSet = "$1"; Storage = storage
  Pool = Default; Messages = Standard }
CONF
}

# The contents of all tables of some databases.
sums() { # NAME DATABASE ...
    local name=$1 tables
    shift
    tables=$(sql "$name" "SELECT CONCAT('\`', REPLACE(TABLE_SCHEMA, '\`', '\`\`'), '\`.\`', REPLACE(TABLE_NAME, '\`', '\`\`'), '\`')
        FROM information_schema.TABLES WHERE FIND_IN_SET(TABLE_SCHEMA, '$(IFS=,; echo "${*//\'/\'\'}")') ORDER BY 1")
    [[ ! $tables ]] || sql "$name" "CHECKSUM TABLE $(paste -sd , <<<"$tables")"
}
