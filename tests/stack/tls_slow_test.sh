#!/usr/bin/env bash
# Copies between two storage daemons that prove themselves by certificates: good ones, and those that must not pass.
source "$(dirname "$0")/functions.sh"
certificates=$work/certificates
mkdir -p "$certificates" "$dir"/{from,vault,vault-working}
clean_up() { [[ ! -e $dir/vault.pid ]] || kill -KILL "$(<"$dir/vault.pid")" || true; } # "down" doesn't know it

certificate() { # NAME COMMON_NAME [OPTIONS]; signed by the authority
    openssl req -newkey rsa:2048 -nodes -subj "/CN=$2" -keyout "$certificates/$1.key" -out "$certificates/$1.request" 2>/dev/null
    openssl x509 -req -in "$certificates/$1.request" -CA "$certificates/authority.cert" -CAkey "$certificates/authority.key" \
        -CAcreateserial -out "$certificates/$1.cert" "${@:3}" 2>/dev/null
}
openssl req -x509 -newkey rsa:2048 -nodes -days 2 -subj "/CN=authority" -keyout "$certificates/authority.key" \
    -out "$certificates/authority.cert" 2>/dev/null
certificate good localhost -days 2
certificate other elsewhere.example -days 2
certificate expired localhost -days 0

tls() { # CERTIFICATE
    echo "TLS Authenticate = yes; TLS Certificate = \"$certificates/$1.cert\"; TLS Key = \"$certificates/$1.key\"
      TLS CA Certificate File = \"$certificates/authority.cert\""
}
disk() { # NAME
    echo "Device { Name = $1; Media Type = $1; Device Type = File; Archive Device = \"$dir/$1\"; Label Media = yes; Random Access = yes
      Automatic Mount = yes; Removable Media = no; Always Open = no; Maximum Concurrent Jobs = 5 }"
}
disk from >"$dir/etc/more-storage.conf"
start_system
coproc ports { "$top/tests/stack/free_ports" 1; }
read -r vault_port <&"${ports[0]}"
password=$(sed -n 's/^Storage {.*Password = "\([^"]*\)".*/\1/p' "$dir/etc/director.conf")
program[vault]=dozuzedevice
vault_config=$dir/etc/vault.conf

# Gives both storage daemons their certificates, or none, and starts them anew.
with_certificates() { # STORAGE VAULT
    local name
    for name in storage vault; do [[ ! -e $dir/$name.pid ]] || kill_daemon $name; done
    [[ -e $dir/etc/storage.plain ]] || cp "$dir/etc/storage.conf" "$dir/etc/storage.plain"
    awk -v tls="$([[ ! $1 ]] || tls "$1")" '{ print } /^Storage {/ { print tls }' "$dir/etc/storage.plain" >"$dir/etc/storage.conf"
    { echo "Storage { Name = vault; Working Directory = \"$dir/vault-working\"; Pid Directory = \"$dir/vault-working\"
          SD Addresses = { ip = { addr = 127.0.0.1; port = $vault_port } }
          Messages = Standard; Maximum Concurrent Jobs = 20; $([[ ! $2 ]] || tls "$2")
        }
        Director { Name = director; Password = \"$password\" }
        Messages { Name = Standard; director = director = all; append = \"$dir/log/vault.log\" = all }"
      disk vault
    } >"$vault_config"
    start_daemon storage
    start_daemon vault
}

cat >"$dir/etc/more-director.conf" <<CONF
Storage { Name = from; Address = 127.0.0.1; SD Port = $storage_port; Password = "$password"; Media Type = from; Device = from
  Maximum Concurrent Jobs = 5 }
Storage { Name = vault; Address = 127.0.0.1; SD Port = $vault_port; Password = "$password"; Media Type = vault; Device = vault
  Maximum Concurrent Jobs = 5 }
Pool { Name = from; Pool Type = Backup; Label Format = "from-"; Storage = from; Next Pool = vault }
Pool { Name = vault; Pool Type = Backup; Label Format = "vault-"; Storage = vault }
Job { Name = Saved; Type = Backup; Level = Full; Agent Type = file_system; Client = client; FileSet = Listed; Pool = from
  Messages = Standard }
Job { Name = Copies; Type = Copy; Agent Type = file_system; Client = client; FileSet = Listed; Pool = from; Messages = Standard
  Selection Type = PoolUncopiedJobs }
CONF
console reload >/dev/null
random_files "$tree" 50 3000
entries "$tree" >"$work/saved"
with_certificates "" ""
job=Saved
backup Full

no_job_runs() { [[ $(console "status director") == *"No Jobs running."* ]]; }
copy() { # prints the status of the copy itself
    local id
    id=$(start_job "run job=Copies yes")
    end_of_job "$id" >/dev/null
    wait_until 300 "the end of the copy" no_job_runs
    catalog "SELECT JobStatus FROM Job WHERE Type='C' ORDER BY JobId DESC LIMIT 1"
}

# The vault calls the other one. Nothing passes that either side should refuse, and its reason is told.
refuse() { # STORAGE VAULT REASON
    with_certificates "$1" "$2"
    : >"$dir/log/director.log"
    local status
    status=$(copy)
    [[ $status == f ]] || fail "with the certificates '$1' and '$2' a copy ended with '$status'"
    grep -q "$3" "$dir/log/director.log" || fail "with the certificates '$1' and '$2' nobody says: $3"
}
refuse other good 'Host name "127.0.0.1" did not match presented certificate'
refuse good expired 'certificate expired'
refuse expired good 'certificate has expired'
refuse "" good 'Remote server did not advertize required TLS support'
refuse good "" 'Remote server requires TLS'

with_certificates good good
status=$(copy)
[[ $status == T ]] || fail "with good certificates the copy ended with '$status'"

# What was copied is whole, and comes back from the vault alone.
with_certificates "" ""
console "purge volume=from-0001" >/dev/null
rm "$dir/from"/*
restore "jobid=$(catalog "SELECT MAX(JobId) FROM Job WHERE PriorJobId=$jobid AND JobStatus='T'")"
expect_same "$work/saved" "$restored$tree" "the copy"
