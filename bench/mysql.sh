#!/usr/bin/env bash
# The dump of a database of 200 MB as a job on the real daemons, against the dump tool alone into a file on the same disk.
export BUILD_DIR=$(cd "$(dirname "$0")/.." && pwd)/build/release
cmake --build "$BUILD_DIR" -j "${JOBS:-3}" --target mysql-plugin tool_ask_client >&2
source "$(dirname "$0")/../tests/stack/functions.sh"
source "$(dirname "$0")/../tests/stack/mysql_functions.sh"
mysql_job Dump "/@MYSQL/shop/large/[--single-transaction]" >"$dir/etc/more-director.conf"
start_system
start_server shop
sql shop "CREATE DATABASE large; CREATE TABLE large.t (id INT PRIMARY KEY, text TEXT);
    INSERT INTO large.t SELECT seq, REPEAT(MD5(seq), 31) FROM large.seq_1_to_200000"

now() { date +%s.%N; }
best=(1e9 1e9)
for round in 1 2 3 4 5; do
    start=$(now)
    mysqldump --no-defaults --socket="$work/shop/socket" --user=root --single-transaction large >"$work/dump"
    middle=$(now)
    expect_ok "$(start_job "run job=Dump level=Full yes")" "the dump"
    end=$(now)
    best=($(awk "BEGIN { tool = $middle - $start; job = $end - $middle
        print tool < ${best[0]} ? tool : ${best[0]}, job < ${best[1]} ? job : ${best[1]} }"))
done
printf '%-36s %8.3f   %s\n' "MySQL dump of 200 MB" "$(awk "BEGIN { print ${best[0]} / ${best[1]} }")" \
    "speed against mysqldump into a file"
exit 0
