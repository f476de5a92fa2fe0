#!/usr/bin/env bash
# Strangers, who know no password: at the storage daemon's port while a job writes, with odd names, rubbish, or silent; in
# crowds at all three ports; and in the place of daemons that the director calls. None gets in, and no job notices.
source "$(dirname "$0")/functions.sh"
cat >"$dir/etc/more-director.conf" <<CONF
Job { Name = Slow; Type = Backup; Agent Type = file_system; Client = client; FileSet = Listed; Storage = storage
  Pool = Default; Messages = Standard; Maximum Concurrent Jobs = 50; Allow Duplicate Jobs = yes
  Maximum Bandwidth = 2 mb/s }
CONF
start_system
random_files "$tree" 100 2000
entries "$tree" >"$work/saved"

jobid=$(start_job "run job=Slow level=Full yes")
wait_until 60 "a job that writes" test -s "$volumes/Volume-0001"
name=$(sed -n "s/.*Start Backup JobId $jobid, Job=//p" "$dir/log/director.log")

# Everybody calls at once and stays until the daemon hangs up, or for ten seconds.
timeout 60 perl -MIO::Socket::INET -MIO::Select -MTime::HiRes=time - "$storage_port" "$name" >"$work/answers" <<'PERL'
my ($port, $job) = @ARGV;
my @first = map { pack('N/a*', $_) } (
    "Hello Dozuze SD: Start Job $job 10 3\n", "Hello Start Job $job", "Hello FD: Dozuze Storage calling Start Job $job 3",
    (map { "Hello Dozuze SD: Start Job $_ 10 3\n" } '*System*', '', '../../x', '%s%n%s', "$job\x01", 'x' x 400, "\xff\0\xfe"),
    "Hello SD: Dozuze Director director calling 4\n", "Hello SD: Dozuze Director  calling 4\n",
    "Hello SD: Dozuze Director ../x calling 4\n", 'status', 'GET / HTTP/1.1', "JobId=1 job=$job run", '', 'x' x 600, 'short');
push @first, '', pack('N', 0x7fffffff) . 'x', pack('N', 0x80000000), pack('N', 1000) . 'half', "\x16\x03\x01\x02\x00";
srand(1);
push @first, join('', map { chr(int(rand(256))) } 1 .. int(rand(300))) for 1 .. 40;
push @first, '' for 1 .. 40;
my $select = IO::Select->new;
my %number;
for (@first) {
    my $peer = IO::Socket::INET->new(PeerAddr => '127.0.0.1', PeerPort => $port) or die "the daemon takes no calls: $!\n";
    $number{$peer} = keys %number;
    syswrite($peer, $_);
    $select->add($peer);
}
$SIG{PIPE} = 'IGNORE';
my $end = time + 10;
while ($select->count && (my $left = $end - time) > 0) {
    for my $peer ($select->can_read($left)) {
        my $count = sysread($peer, my $answer, 4096);
        if (!$count) { $select->remove($peer); next }
        $answer =~ s/[^ -~]//g;
        print "$number{$peer}: $answer\n";
        # To the challenge: a wrong response, and then as if all was well
        syswrite($peer, pack('N/a*', 'AAAAAAAAAAAAAAAAAAAAAA')) . syswrite($peer, pack('N/a*', "append open session\n"));
    }
}
PERL
grep -q 'auth cram-md5' "$work/answers" || fail "the daemon asked nobody for a password"
! grep ' OK' "$work/answers" || fail "a stranger got in"
expect_ok "$jobid" "the backup among strangers"
restore "jobid=$jobid"
expect_same "$work/saved" "$restored$tree" "the backup among strangers"

# Crowds that answer the daemons' questions with rubbish or say nothing, and stay: a job and its restore end before they do.
coproc crowd { exec timeout 150 perl -MIO::Socket::INET -e '
    $| = 1;
    my @hellos = map { pack("N/a*", $_) } "Hello *UserAgent* calling 1\n", "Hello Director director calling 1\n",
        "Hello SD: Dozuze Director director calling 1\n";
    my @peers;
    for my $port (@ARGV) {
        my $hello = shift @hellos;
        for (1 .. 300) {
            my $peer = IO::Socket::INET->new(PeerAddr => "127.0.0.1", PeerPort => $port) or die "no answer at $port: $!\n";
            push @peers, $peer;
            syswrite($peer, $hello . pack("N/a*", "AAAAAAAAAAAAAAAAAAAAAA")) if $_ % 2;
        }
    }
    print "all are there\n";
    sleep 150' "$director_port" "$client_port" "$storage_port"; }
crowd_id=$crowd_PID
read -r _ <&"${crowd[0]}" || fail "the crowd didn't come"
backup Full
restore "jobid=$jobid"
kill "$crowd_id" 2>/dev/null || fail "the jobs waited for the crowd"
expect_same "$work/saved" "$restored$tree" "the backup beside a crowd"
for log in client storage; do
    (($(grep -c 127.0.0.1 "$dir/log/$log.log") < 200)) || fail "strangers fill the log of the $log"
done
(($(cat "$dir"/log/duvezederevu*.log | wc -l) < 200)) || fail "strangers fill the director's application log"

# In the place of a daemon: what the director asks one connection, a stranger asks him over another, as a storage daemon
# and, where a client has the console's password, as a console.
coproc impostor { exec timeout 100 perl -MIO::Socket::INET -e '
    $| = 1;
    my $director = shift;
    my $listener = IO::Socket::INET->new(LocalAddr => "127.0.0.1", Listen => 10) or die;
    print $listener->sockport, "\n";
    sub get { read($_[0], my $length, 4) == 4 or return ""; read($_[0], my $text, unpack("N", $length)); $text }
    sub put { my $peer = shift; print $peer pack("N/a*", shift); $peer->flush }
    sub bring { # the question of one to the other, and the answer back
        my ($from, $to, $question, $who) = @_;
        put($to, $question);
        my $answer = get($to);
        put($from, $answer);
        print "$who: ", get($from) =~ /^1000 OK/ ? "in" : "refused", "\n";
    }
    my ($first, $question);
    for (1 .. 3) {
        my $peer = $listener->accept;
        if (get($peer) =~ /^Hello Director/) {
            my $console = IO::Socket::INET->new(PeerAddr => "127.0.0.1", PeerPort => $director) or die;
            put($console, "Hello *UserAgent* calling 1\n");
            bring($console, $peer, get($console), "console");
        } elsif (!$first) {
            $first = $peer;
            put($first, "auth cram-md5 <1.2\@storage> ssl=0\n");
            get($first);
            put($first, "1000 OK auth\n");
            $question = get($first);
            print "asked\n";
        } else {
            bring($first, $peer, $question, "storage");
        }
    }' "$director_port"; }
exec 7<&"${impostor[0]}"
read -r port <&7
cat >>"$dir/etc/more-director.conf" <<CONF
Storage { Name = Impostor; Address = 127.0.0.1; SD Port = $port; Password = "unknown"; Media Type = Disk; Device = disk1 }
Client { Name = Impostor; Address = 127.0.0.1; FD Port = $port; Password = "$console_password"; Catalog = Catalog }
CONF
console reload >/dev/null
console "status storage=Impostor" >/dev/null &
read -r answer <&7 && [[ $answer == asked ]] || fail "the director doesn't ask the storage daemon"
console "status storage=Impostor" >/dev/null &
read -r answer <&7 && [[ $answer == "storage: refused" ]] || fail "$answer"
console "status client=Impostor" >/dev/null &
read -r answer <&7 && [[ $answer == "console: refused" ]] || fail "$answer"
wait
