# The administrator's script: any password works, a failure leaves nothing behind, and the browsing function counts.
set -euo pipefail
dir=$(mktemp -d)
trap 'tests/stack/database down "$dir/db"; rm -rf "$dir"' EXIT
tests/stack/database up "$dir/db"

failures=0
check() { # WHAT WANTED GOT
    [[ $2 == "$3" ]] || { echo "$1: wanted '$2', got '$3'"; failures=$((failures + 1)); }
}
connect=(--no-defaults --socket="$dir/db/socket" --user=root)
root() { mariadb "${connect[@]}" --skip-column-names "$@"; }
create() { # PASSWORD NAME OWNER; prints the exit code
    printf '%s\n' "$1" "$1" | scripts/create-catalog "${connect[@]}" --name "$2" --owner "$3" 2>>"$dir/error" || echo $?
}

secret="a'b\"c\\ \$(id) %s *;--\`é"
check "any password" "" "$(create "$secret" with_mark with_mark)"
check "login" 1 "$(MYSQL_PWD=$secret mariadb --no-defaults --socket="$dir/db/socket" --user=with_mark \
    --skip-column-names with_mark <<<'SELECT COUNT(*) FROM User')"
check "console password" "$secret" "$(root --raw with_mark <<<'SELECT PassWord FROM User')"
check "no rights on withXmark" 'with\_mark' "$(root --raw <<<"SELECT Db FROM mysql.db WHERE User='with_mark'")"

check "taken user" 1 "$(create x other with_mark)"
check "taken database" 1 "$(create x with_mark third)"
check "empty password" 1 "$(create "" empty empty)"
check "databases" "dozuze with_mark" "$(root <<<'SHOW DATABASES' | grep -vE '^(information_schema|mysql|performance_schema|sys)$' | xargs)"
check "users" "dozuze with_mark" "$(root <<<"SELECT User FROM mysql.db ORDER BY User" | xargs)"
check "old tables" 14 "$(root with_mark <<<'SELECT VersionId FROM Version')"

# Somebody who may make databases and users, but nothing else, on a server with another idea of statements.
root <<<"CREATE USER maker IDENTIFIED BY 'm'; GRANT ALL ON *.* TO maker WITH GRANT OPTION; REVOKE SUPER ON *.* FROM maker;
    SET GLOBAL sql_mode=ORACLE"
check "without rights on the server" "" "$(printf 'x\nx\n' | MYSQL_PWD=m scripts/create-catalog --no-defaults \
    --socket="$dir/db/socket" --user=maker --name made --owner made 2>>"$dir/error" || echo $?)"
check "its function" 33188 "$(root made <<<"SELECT base64_decode_lstat(3, 'gB EtaH IGk B')")"
root <<<"SET GLOBAL sql_mode=DEFAULT"

# The attributes of a file of 1,048,576 bytes with mode 33188.
lstat="gB EtaH IGk B H0 Bk A EAAA BAA gA BZaC8A BZaC8A BZaC9k A A C"
for pair in "3 33188" "8 1048576" "12 1500000000" "14 0" "16 2" "17 0" "0 0"; do
    check "number ${pair% *}" "${pair#* }" "$(root dozuze <<<"SELECT base64_decode_lstat(${pair% *}, '$lstat')")"
done
check "negative number" -1 "$(root dozuze <<<"SELECT base64_decode_lstat(1, '-B')")"
check "no attributes" 0 "$(root dozuze <<<"SELECT base64_decode_lstat(1, NULL)")"
((failures == 0)) || cat "$dir/error"
exit $((failures > 0))
