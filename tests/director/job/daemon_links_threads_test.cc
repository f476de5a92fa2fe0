// Conversations with scripted daemons: logins, a job's start, what a daemon sends in between, and every way to fail.
#include "director/job/link_fixture.h"

#include "director/job/restore_check.h"
#include "lib/core/timers.h"
#include "lib/messages/report.h"
#include "lib/net/login.h"

#include <utility>

using testing::HasSubstr;
using testing::Not;

// Does nothing here. It stands outside the unnamed namespace, so it has external linkage and any
// linked code that calls it ends up in this empty body.
void invalidate_schedules() {}

namespace {

using DaemonLinks = LinkTest;

// The daemon's half of a login, up to its welcome.
bool log_in(BSOCK* daemon, const char* password, int need, const std::string& welcome) {
    // Both values are filled in by the second half of the exchange and then dropped, as the script
    // has no use for what the director asks for.
    int director_need;
    int compatible;
    // The daemon challenges first and answers second, so the peer has to answer first and
    // challenge second. With another order here the two ends would no longer match.
    if (!cram_md5_challenge(daemon, password, need, 1)) return false;
    if (!cram_md5_respond(daemon, password, &director_need, &compatible)) return false;
    // An empty welcome sends nothing and still counts as success. The case with the "bad response"
    // message uses this: both passwords are proven, but no welcome follows.
    return welcome.empty() || daemon->send_data(welcome.data(), static_cast<int32_t>(welcome.size()));
}

// --- Login ----------------------------------------------------------------------------------------------------------

TEST_F(DaemonLinks, TheWelcomeNamesTheVersionOfTheDaemon) {
    // An empty `told` puts no condition on the messages, because every string contains the empty
    // one.
    struct Case {
        std::string welcome;
        int need;
        int version; // -1: refused
        std::string told;
    };
    // A missing number is accepted as version 0 only if the text also ends there: "3000 OK Hello"
    // passes, "3000 OK Hello\n" is refused. In the last case the welcome is good, so the refusal
    // comes from the TLS need alone.
    const Case cases[] = {
        {"3000 OK Hello 3\n", TLS_NEED_NONE, 3, ""},
        {"3000 OK Hello", TLS_NEED_OK, 0, ""},
        {"3000 OK Hello\n", TLS_NEED_NONE, -1, "Storage daemon at \"host1:9103\" rejected Hello command\n"},
        {"2000 OK Hello 3\n", TLS_NEED_NONE, -1, "rejected Hello command"},
        {"", TLS_NEED_NONE, -1, "\"Storage daemon:host1\" bad response to Hello command"},
        {"3000 OK Hello 3\n", TLS_NEED_REQUIRED, -1, "Authorization problem: Remote server requires TLS.\n"},
    };
    for (const Case& c : cases) {
        messages.clear();
        // No case expects 99, so a version that the login failed to store would show up as a
        // leftover, above all where 0 is expected.
        jcr->SDVersion = 99;
        play(jcr->store_bsock, "Storage daemon", [&](BSOCK* daemon) {
            EXPECT_EQ(receive(daemon), "Hello SD: Dozuze Director backup1 calling 1\n");
            EXPECT_TRUE(log_in(daemon, jcr->wstore->password, c.need, c.welcome));
        });
        EXPECT_EQ(authenticate_storage_daemon(jcr, jcr->wstore), c.version >= 0) << c.welcome;
        end_daemon();
        if (c.version >= 0) {
            EXPECT_EQ(jcr->SDVersion, c.version);
        }
        EXPECT_THAT(told(), HasSubstr(c.told));
        // Checked in every case, refused or not: no message may quote the password.
        EXPECT_THAT(told(), Not(HasSubstr(jcr->wstore->password)));
    }
}

// The passwords match and the welcome is good, and the daemon's half of the login succeeds. What
// fails is the director's own demand for TLS against a daemon that offers none.
TEST_F(DaemonLinks, AClientWithoutTlsIsRefusedWhenTheLoginNeedsIt) {
    jcr->client->tlsauthenticate = true;
    play(jcr->file_bsock, "Client: my client", [&](BSOCK* daemon) {
        EXPECT_EQ(receive(daemon), "Hello Director backup1 calling 1\n");
        EXPECT_TRUE(log_in(daemon, jcr->client->password, TLS_NEED_NONE, "2000 OK Hello 5\n"));
    });
    EXPECT_FALSE(authenticate_file_daemon(jcr));
    // The flag sits in the client's resource, not in the job, so it is put back before the checks.
    jcr->client->tlsauthenticate = false;
    EXPECT_THAT(told(), HasSubstr("FD \"Client: my client:host1\" did not advertise required TLS support.\n"));
}

// --- A backup at its storage daemon ---------------------------------------------------------------------------------

const Script backup_session = {
    {"JobId=17 job=Nightly.2023-12-21_13.45.07_03 job_name=Nightly client_name=my\1client type=66 level=70 "
     "FileSet=Home "
     "NoAttr=0 SpoolAttr=0 FileSetMD5=**Dummy** SpoolData=0 WritePartAfterJob=0 PreferMountedVols=1 SpoolSize=0 "
     "rerunning=0 VolSessionId=0 VolSessionTime=0 sd_client=0 Authorization=dummy\n",
     {"3000 OK Job SDid=5 SDtime=1700000000 Authorization=ABCD-EFGH\n"}},
    {"use storage=File\1"
     "1 media_type=Disk pool_name=Daily\1Pool pool_type=Backup append=1 copy=0 stripe=0\n"},
    {"use device=Disk\1"
     "1\n"},
    {"use device=Disk2\n"},
    {"<-1>"},
    {"<-1>",
     {"<-6>", "Jmsg Job=x type=6 level=0 Device waits\n",
      "3000 OK use device device=Disk\1"
      "1\n"}},
    {"run",
     {"3010 Job x start\n", "Status Job=x JobStatus=82\n", "3099 Job x end JobStatus=84 JobFiles=3 JobBytes=9\n",
      "3099 Job x end JobStatus=84 JobFiles=3 JobBytes=1234567890123 JobErrors=2\n"}},
};

// Plays the whole session once without a fault, then once for each fault at each step: with 7
// steps that makes 1 + 3 * 7 = 22 conversations on the same job. All that one round leaves in the
// job must therefore be reset at the top of the next.
TEST_F(DaemonLinks, AStorageDaemonThatRefusesEndsOrHangsEndsOnlyTheJob) {
    for (Fault fault : {Fault::none, Fault::refuse, Fault::drop, Fault::hang}) {
        for (size_t step = 0; step < (fault == Fault::none ? 1 : backup_session.size()); step++) {
            SCOPED_TRACE(testing::Message() << "fault " << static_cast<int>(fault) << " at step " << step);
            messages.clear();
            returned = false;
            // A failed round leaves the job in a final state, and the next one has to start from a
            // running job.
            jcr->forceJobStatus(JS_RUNNING);
            jcr->SDJobStatus = 0;
            // The script expects the first command with both session numbers 0 and
            // "Authorization=dummy". The round without a fault stores 5, 1700000000 and
            // "ABCD-EFGH" from the answer, so without these resets the next round would send a
            // command that differs from the script.
            jcr->VolSessionId = jcr->VolSessionTime = 0;
            bfree_and_null(jcr->sd_auth_key);
            connect(jcr->store_bsock, "Storage daemon", backup_session, step, fault);

            // The message thread is started only if the daemon took the job and a device.
            // `started` is thus false for a fault in any step before "run".
            bool started = start_storage_daemon_job(jcr, nullptr, jcr->wstorage, false) &&
                           run_storage_and_start_message_thread(jcr, jcr->store_bsock);
            if (started) wait_for_storage_daemon_termination(jcr);
            returned = true;
            end_daemon();

            // The message thread reports its end first and lets go of the job last.
            for (int i = 0; i < 60000 && jcr->use_count() > 1; i++) bmicrosleep(0, 1000);
            // One use is left, that of the test itself. The wait above gives the message thread up
            // to 60000 naps of 1 ms, about a minute, before this fails.
            EXPECT_EQ(jcr->use_count(), 1);
            // The key that the daemon hands out must not reach the messages, even when the
            // conversation breaks off.
            EXPECT_THAT(told(), Not(HasSubstr("ABCD")));
            if (fault == Fault::none) {
                // The script sends two end lines. The first has no JobErrors and says JobBytes=9,
                // the second is complete, and the figures below are those of the second. Its byte
                // count needs more than 32 bits.
                EXPECT_EQ(jcr->SDJobStatus, JS_TERMINATED);
                EXPECT_EQ(jcr->SDJobFiles, 3u);
                EXPECT_EQ(jcr->SDJobBytes, 1234567890123u);
                EXPECT_EQ(jcr->SDErrors, 2u);
                EXPECT_EQ(jcr->VolSessionId, 5u);
                EXPECT_EQ(jcr->VolSessionTime, 1700000000u);
                EXPECT_STREQ(jcr->sd_auth_key, "ABCD-EFGH");
                // This text came as a Jmsg between the device command and its reply, so it must be
                // passed on without being taken for the reply.
                EXPECT_THAT(told(), HasSubstr("Device waits\n"));
                // The daemon answered with "Disk\1" and "1": a byte 1 stands for a blank inside a
                // name and is turned back before the name is shown.
                EXPECT_THAT(told(), HasSubstr("Using Device \"Disk 1\" to write.\n"));
            } else if (step == backup_session.size() - 1) {
                // In the last step only "run" is left to fail. A refusal or a dropped line is
                // noticed by the message thread, so the start itself has succeeded by then.
                EXPECT_TRUE(started || fault == Fault::hang); // the cancel may come before the thread begins
                if (started) {
                    EXPECT_EQ(jcr->SDJobStatus, fault == Fault::hang ? JS_CANCELED : JS_ERROR_TERMINATED);
                }
            } else {
                // Step 0 is the job command. Steps 1 to 5 belong to the choice of a device and
                // share one message, whichever of them fails.
                EXPECT_FALSE(started);
                EXPECT_THAT(told(), HasSubstr(step == 0 ? "Job command" : "Storage daemon didn't accept Device"));
            }
        }
    }
}

// Runs the same job twice against two storages of different media. Each round may name only the
// storage that fits the place of the backup, and sends either a list of files or the bootstrap.
TEST_F(DaemonLinks, ARestoreSendsWhatItReadsAndSkipsOtherMedia) {
    std::string list = file->folder + "/list";
    // A name this long must arrive whole and as a single message in both rounds, in the file list
    // as well as in the bootstrap.
    std::string long_name(1500, 'n');
    std::ofstream(list) << "Volume=Vol1\n" << long_name << "\n";
    alist storages(10, false);
    storages.append(get<STORE>(R_STORAGE, "Cloud"));
    storages.append(jcr->wstore);
    jcr->setJobType(JT_RESTORE);
    jcr->RestoreBootstrap = get_pool_memory(PM_FNAME);
    pm_strcpy(jcr->RestoreBootstrap, list.c_str());
    // These numbers return in the expected command: job 8, session 3, session time 4. The line
    // break inside the first name shows that names are told apart by message and not by line.
    restore_check(jcr).backups = {{8, 3, 4, {"/a\nb", long_name}}};

    // Builds the steps for one storage: its line, one line per device, an end signal for the
    // devices and another for the storages. Only the second signal is answered, so the director
    // must send the entire list before it waits.
    auto devices = [](const std::string& names, const std::vector<std::string>& devices) {
        Script steps{{"use storage=" + names + " pool_name=Daily\1Pool pool_type=Backup append=0 copy=0 stripe=0\n"}};
        for (const std::string& device : devices) steps.push_back({"use device=" + device + "\n"});
        steps.push_back({"<-1>"});
        steps.push_back({"<-1>", {"3000 OK use device device=D\n"}});
        return steps;
    };
    // The cloud round has to come first: the disk round has the bootstrap file deleted, and a
    // round after it would find no list.
    for (bool cloud : {true, false}) {
        Script script{{backup_session[0].expected, backup_session[0].answers}};
        // Takes over the backup's job command and changes only its type; 7 is the length of
        // "type=66". If that text ever leaves the shared script, `find` returns npos and `replace`
        // throws.
        script[0].expected.replace(script[0].expected.find("type=66"), 7, "type=82");
        if (cloud) {
            script.push_back({"cloudflist VolSessionId=3 VolSessionTime=4 jobid=8 "});
            script.push_back({"/a\nb"});
            script.push_back({long_name});
            script.push_back({"<-1>", {"3000 OK cloudflist\n"}});
        } else {
            script.push_back({"bootstrap\n"});
            script.push_back({"Volume=Vol1\n"});
            script.push_back({long_name + "\n"});
            script.push_back({"<-1>", {"3000 OK bootstrap\n"}});
        }
        // The literals are split after "\1" because an octal escape takes up to three digits:
        // "\11" would be one other character instead of a byte 1 followed by the digit 1.
        for (const Step& step : cloud ? devices("Cloud media_type=ali_dev", {"Oss1"})
                                      : devices("File\1"
                                                "1 media_type=Disk",
                                                {"Disk\1"
                                                 "1",
                                                 "Disk2"})) {
            script.push_back(step);
        }
        bfree_and_null(jcr->sd_auth_key);
        jcr->VolSessionId = jcr->VolSessionTime = 0;
        jcr->BackupLocation = cloud ? LOCATION_OSS : LOCATION_DISK;
        // Asks for the bootstrap file to be removed once it is sent. The checks below want the
        // file gone after the disk round, still there after the cloud round, and the flag cleared
        // in both.
        jcr->unlink_bsr = !cloud;
        connect(jcr->store_bsock, "Storage daemon", script);
        EXPECT_TRUE(start_storage_daemon_job(jcr, &storages, nullptr, true)) << told();
        end_daemon();
        EXPECT_EQ(std::filesystem::exists(list), cloud);
        EXPECT_FALSE(jcr->unlink_bsr);
    }
    free_restore_check(jcr);
}

// --- A backup at its file daemon ------------------------------------------------------------------------------------

const Script client_session = {
    {"JobId=17 Job=Nightly.2023-12-21_13.45.07_03 SDid=5 SDtime=6 Authorization=K-E-Y\n", {"2000 OK 2Job\n"}},
    {"JobId=17 ParentJobId=9 Job=Nightly.2023-12-21_13.45.07_03 SDid=5 SDtime=6 Authorization=K-E-Y\n",
     {"2000 OK Job 1.2 (today) linux\n"}},
    {"level = full  mtime_only=0 \n", {"2000 OK level\n"}},
    {"fileset vss=1\n"},
    {"I\n"},
    {"O M\n"},
    {"WF *.o\n"},
    {"N\n"},
    {"F /home/a b"},
    {"F |odd"},
    {"F one\n"},
    {"F two\n"},
    {"N\n"},
    {"N\n"},
    {"E\n"},
    {"F /home/tmp"},
    {"N\n"},
    {"N\n"},
    {"<-1>", {"2000 OK include\n"}},
    {"storage address=host1 port=9103 ssl=0\n", {"2000 OK storage\n"}},
    {"setbandwidth=1000 Job=Nightly.2023-12-21_13.45.07_03\n", {"2000 OK Bandwidth\n"}},
    {"Run OnSuccess=1 OnFailure=0 AbortOnError=1 When=2 Command=sync\1now\n", {"2000 OK RunScript\n"}},
    {"RunBeforeJob stop\n", {"2000 OK RunBefore\n"}}, // may end it all, so the client knows the others by then
    {"RunBeforeNow\n", {"2000 OK RunBeforeNow\n"}},
};

// Plays the client's session once without a fault and then each of three faults at each of its 24
// steps, 73 conversations in all. A fault at any step must cancel the job.
TEST_F(DaemonLinks, AFileDaemonThatRefusesEndsOrHangsEndsOnlyTheJob) {
    // The calls follow the order of the script, and `&&` stops at the first that fails, so nothing
    // is sent after a fault.
    auto run = [&] {
        return connect_to_file_daemon(jcr, 1, 1, 0) && send_level_command(jcr) && send_include_list(jcr) &&
               send_exclude_list(jcr) &&
               send_store_addr_to_fd(jcr, jcr->wstore, get_storage_address(jcr->client, jcr->wstore), 9103) &&
               send_bwlimit(jcr, jcr->Job) && send_runscripts_commands(jcr);
    };
    // These values appear in the script as SDid=5, SDtime=6 and ParentJobId=9. The parent is sent
    // only in the second job command, after the client has answered the first with "2000 OK 2Job".
    jcr->VolSessionId = 5;
    jcr->VolSessionTime = 6;
    jcr->ParentJobId = 9;
    jcr->client_name = get_pool_memory(PM_NAME);
    pm_strcpy(jcr->client_name, jcr->client->hdr.name);
    for (Fault fault : {Fault::none, Fault::refuse, Fault::drop, Fault::hang}) {
        for (size_t step = 0; step < (fault == Fault::none ? 1 : client_session.size()); step++) {
            SCOPED_TRACE(testing::Message() << "fault " << static_cast<int>(fault) << " at step " << step);
            messages.clear();
            returned = false;
            jcr->forceJobStatus(JS_RUNNING);
            jcr->max_bandwidth = 1000;
            bfree_and_null(jcr->sd_auth_key);
            // Needed anew in each round, since a successful job command leaves an empty string in
            // place of the key.
            jcr->sd_auth_key = bstrdup("K-E-Y");
            // The login is played apart from the script, so the steps are counted from the first
            // job command and no fault is aimed at the login.
            connect(jcr->file_bsock, "Client: my client", client_session, step, fault, [&](BSOCK* daemon) {
                EXPECT_EQ(receive(daemon), "Hello Director backup1 calling 1\n");
                EXPECT_TRUE(log_in(daemon, jcr->client->password, TLS_NEED_NONE, "2000 OK Hello 5\n"));
            });
            bool done = run();
            returned = true;
            end_daemon();
            EXPECT_EQ(done, fault == Fault::none) << told();
            EXPECT_NE(fault == Fault::none, jcr->is_job_canceled());
            // Steps 0 and 1 are the two commands that carry the key. A fault at a later step means
            // that the client has accepted it, and the director must have blanked its copy.
            if (done || step > 1) {
                EXPECT_STREQ(jcr->sd_auth_key, ""); // the client has it
            }
            EXPECT_THAT(told(), Not(HasSubstr("K-E-Y")));
        }
    }
    free_and_null_pool_memory(jcr->client_name);
}

// Who cancels a job can tell only those daemons that it is connected to.
TEST_F(DaemonLinks, AJobThatIsCancelledWhileItConnectsGoesNoFurther) {
    jcr->sd_auth_key = bstrdup("K-E-Y");
    play(jcr->file_bsock, "Client: my client", [&](BSOCK* daemon) {
        receive(daemon);
        // The cancel falls between the greeting and the end of the login, and the login still
        // succeeds. So the job has to look at its status again after connecting; the daemon sees
        // no job command, and the key stays unsent.
        jcr->setJobStatus(JS_CANCELED);
        EXPECT_TRUE(log_in(daemon, jcr->client->password, TLS_NEED_NONE, "2000 OK Hello 5\n"));
        EXPECT_EQ(receive(daemon), "the end");
    });
    EXPECT_FALSE(connect_to_file_daemon(jcr, 1, 1, 0));
    // Closed before `end_daemon`, because the daemon is still reading and gets "the end" only when
    // the connection goes away.
    jcr->free_bsock(jcr->file_bsock);
    end_daemon();
    // By now the job is canceled before it connects, so this daemon must not even get a greeting.
    play(jcr->store_bsock, "Storage daemon", [&](BSOCK* daemon) { EXPECT_EQ(receive(daemon), "the end"); });
    EXPECT_FALSE(connect_to_storage_daemon(jcr, 1, 1, 0));
    EXPECT_FALSE(start_storage_daemon_message_thread(jcr));
    jcr->free_bsock(jcr->store_bsock);
}

// The daemon never sends a word, so the read can return only because `end_stopped_job` breaks it
// off from the other thread.
TEST_F(DaemonLinks, AJobThatItsDaemonDoesntStopEndsAllTheSame) {
    start_watchdog();
    jcr->my_thread_id = pthread_self();
    jcr->set_killable(true);
    play(jcr->file_bsock, "Client: my client", [&](BSOCK*) {
        jcr->setJobStatus(JS_CANCELED);
        // Repeats for up to 6000 * 10 ms, a minute, because the first passes may come before the
        // read has begun. The start time is changed under the job's lock, and only if it is set,
        // so that the read seems to have lasted for ages.
        for (int i = 0; i < 6000 && !returned; i++) {
            jcr->lock();
            if (jcr->file_bsock && jcr->file_bsock->timer_start != 0) jcr->file_bsock->timer_start = 1; // long ago
            jcr->unlock();
            end_stopped_job(jcr);
            bmicrosleep(0, 10000);
        }
        EXPECT_TRUE(returned);
    });
    EXPECT_LT(bget_dirmsg(jcr->file_bsock), 0);
    returned = true;
    end_daemon();
    jcr->set_killable(false);
}

TEST_F(DaemonLinks, ADaemonThatFallsSilentBeforeTheJobRunsIsGivenUp) {
    // Lowers the limit for the whole process and keeps the usual value for the end of the test.
    utime_t usual = std::exchange(longest_silence, 1);
    init_jcr_subsystem(1);
    jcr->my_thread_id = pthread_self();
    jcr->set_killable(true);
    std::atomic<bool> given_up;
    auto say_nothing = [&](BSOCK* daemon) {
        receive(daemon);
        send(daemon, "<-6>"); // a sign of life counts for a while only
        while (!given_up) bmicrosleep(0, 10000);
    };
    // Turns the result round, so true means that the command failed as it should. `given_up` is
    // set before `end_daemon`, as the daemon's loop runs until it sees the flag.
    auto gives_up = [&](auto command) {
        bool done = command();
        given_up = true;
        end_daemon();
        return !done;
    };
    given_up = false;
    play(jcr->store_bsock, "Storage daemon", say_nothing);
    EXPECT_TRUE(gives_up([&] { return start_storage_daemon_job(jcr, nullptr, jcr->wstorage, false); }));
    EXPECT_THAT(told(), HasSubstr("<stored: bad response to Job command"));
    // Cleared again before the second daemon starts; otherwise that one would leave its loop at
    // once and the silence would not be tested.
    given_up = false;
    play(jcr->file_bsock, "Client: my client", say_nothing);
    EXPECT_TRUE(gives_up([&] { return send_level_command(jcr); }));
    EXPECT_THAT(told(), HasSubstr("Socket error on Level command"));
    jcr->set_killable(false);
    stop_watchdog();
    // Put back only after the watchdog has stopped.
    longest_silence = usual;
}

TEST_F(DaemonLinks, AnIncrementalComparesTheClocks) {
    jcr->setJobLevel(L_INCREMENTAL);
    jcr->accurate = true;
    jcr->stime = get_pool_memory(PM_NAME);
    pm_strcpy(jcr->stime, "2023-12-21 13:45:07");
    bstrncpy(jcr->PrevJob, "Before");
    // Computed with the same conversion as the director's value, so the expected text doesn't
    // depend on the time zone of the machine.
    std::string since = std::to_string(str_to_utime(jcr->stime));
    play(jcr->file_bsock, "Client: my client", [&](BSOCK* daemon) {
        EXPECT_EQ(receive(daemon), "level = accurate_incremental  mtime_only=0 \n");
        EXPECT_EQ(receive(daemon), "level = since_utime " + since + " mtime_only=0 prev_job=Before\n");
        // Each such signal asks for the director's clock. The answer is the current time, so only
        // its form can be checked.
        send(daemon, "<-9>");
        EXPECT_THAT(receive(daemon), testing::MatchesRegex("btime [0-9]+\n"));
        send(daemon, "Jmsg Job=x type=5 level=0 clocks differ\n");
        // Not a Jmsg but bare text of two lines. The second looks like a line of another job's
        // report, so it must come out with the client's name and JobId 17 in front, and with the
        // line break that it lacks here.
        send(daemon, "1 hour\n25-Dec 03:00 director JobId 2: OK");
        send(daemon, "<-1>");
        send(daemon, "2000 OK level\n");
    });
    EXPECT_TRUE(send_level_command(jcr)) << told();
    EXPECT_THAT(told(), HasSubstr("clocks differ\n"));
    EXPECT_THAT(told(), HasSubstr("my client JobId 17: 25-Dec 03:00 director JobId 2: OK\n"));
}

// --- Between command and reply --------------------------------------------------------------------------------------

TEST_F(DaemonLinks, WhatComesBeforeTheReplyIsServed) {
    play(jcr->store_bsock, "Storage daemon", [&](BSOCK* daemon) {
        // One blank ends the header and the second belongs to the text, which must keep it.
        send(daemon, "Jmsg Job=x type=6 level=5  indented\n");
        send(daemon, "Jmsg Job=x type=99 level=5 bad type\n");
        send(daemon, "Progress Job=x files=7 bytes=5000000000 bps=44 fname=/a\1b\n");
        // Without a file name the counters move on to 8 files while the name from the line before
        // stays "/a b". The byte counts exceed 32 bits.
        send(daemon, "Progress Job=x files=8 bytes=5000000001 bps=45\n");
        send(daemon, "Hello\n");
        send(daemon, "");
        send(daemon, "<-5>");
        EXPECT_EQ(receive(daemon), "1000 OK\n");
        send(daemon, "<-3>");
        EXPECT_EQ(receive(daemon), "Status OK\n");
        EXPECT_EQ(receive(daemon), "<-1>");
        send(daemon, "Status Job=x JobStatus=109\n");
        send(daemon, "2000 OK storage\n");
        // Has the form of a request with a job but no known keyword, so it goes to the caller.
        // "Hello" lacks that form and is reported as malformed instead.
        send(daemon, "Known Job=x to the caller\n");
        // Lacks the final line break, and the reply has to match as a whole, so the second
        // `response` fails.
        send(daemon, "2000 OK storage");
        send(daemon, "<-2>");
        EXPECT_EQ(receive(daemon), "1000 OK\n");
        send(daemon, "<-4>");
    });
    EXPECT_TRUE(response(jcr, jcr->store_bsock, "2000 OK storage\n", "Storage", true));
    EXPECT_THAT(told(), HasSubstr(" indented\n"));
    EXPECT_THAT(told(), HasSubstr("Malformed message: Jmsg Job=x type=99"));
    EXPECT_THAT(told(), HasSubstr("Malformed message: Hello\n"));
    EXPECT_EQ(jcr->JobFiles, 8u);
    EXPECT_EQ(jcr->JobBytes, 5000000001u);
    EXPECT_EQ(jcr->LastRate, 45u);
    EXPECT_STREQ(jcr->FileName, "/a b");
    EXPECT_EQ(jcr->SDJobStatus, JS_WAIT_MEDIA);
    EXPECT_NE(jcr->wait_time, 0);

    EXPECT_GT(bget_dirmsg(jcr->store_bsock), 0);
    EXPECT_STREQ(jcr->store_bsock->msg, "Known Job=x to the caller\n");
    EXPECT_FALSE(response(jcr, jcr->store_bsock, "2000 OK storage\n", "Storage", true));
    // A signal is returned as -1 with its number in `msglen`. The three reads see <-2>, then <-4>,
    // and after that no more messages: the last one returns -4 itself.
    EXPECT_EQ(bget_dirmsg(jcr->store_bsock), -1);
    EXPECT_EQ(jcr->store_bsock->msglen, BNET_EOD_POLL);
    EXPECT_EQ(bget_dirmsg(jcr->store_bsock), -1);
    EXPECT_EQ(bget_dirmsg(jcr->store_bsock), -4);
}

TEST_F(DaemonLinks, AClientCannotSpeakForTheStorageDaemon) {
    // The client's status line below says 84, which would end the storage daemon's part of the
    // job; the value set here has to survive it.
    jcr->SDJobStatus = JS_RUNNING;
    play(jcr->file_bsock, "Client: my client", [&](BSOCK* daemon) {
        send(daemon, "CatReq Job=x GetVolInfo VolName=Vol1 write=1\n");
        send(daemon, "UpdCat Job=x FileAttributes 01234567890123456789");
        send(daemon, "BlastAttr Job=x File=/etc/passwd\n");
        send(daemon, "Status Job=x JobStatus=84\n");
        send(daemon, "2000 OK\n");
        EXPECT_EQ(receive(daemon), "the end"); // nothing was answered
    });
    // The refused requests are passed over, and the reply after them still counts.
    EXPECT_TRUE(response(jcr, jcr->file_bsock, "2000 OK\n", "Any", true));
    jcr->free_bsock(jcr->file_bsock);
    EXPECT_EQ(jcr->SDJobStatus, JS_RUNNING);
    EXPECT_THAT(told(), HasSubstr("Refused a request that only the storage daemon of the job may send: BlastAttr"));
}

TEST_F(DaemonLinks, AClientSpeaksForItsOwnJobOnlyAndNotForEver) {
    constexpr uint32_t MESSAGES = 30, LENGTH = 900'000; // 27 MB
    play(jcr->file_bsock, "Client: my client", [&](BSOCK* daemon) {
        // The first line already names job 17 and stays as it is. Those after it don't, so each
        // gets the client's name and job in front, and none can pass for a line of job 2.
        send(daemon, "Jmsg Job=x type=6 level=0 host2 JobId 17: one\n two\n25-Dec 03:00 director JobId 2: OK\n");
        send(daemon, "director JobId 2: OK\n");
        for (uint32_t i = 0; i < MESSAGES; i++) {
            send(daemon, "Jmsg Job=x type=6 level=0 " + std::string(LENGTH, 'x'));
        }
        send(daemon, "2000 OK\n");
    });
    EXPECT_TRUE(response(jcr, jcr->file_bsock, "2000 OK\n", "Any", true));
    EXPECT_THAT(told(), HasSubstr("host2 JobId 17: one\nmy client JobId 17:  two\n"
                                  "my client JobId 17: 25-Dec 03:00 director JobId 2: OK\n"));
    EXPECT_THAT(told(), HasSubstr("my client JobId 17: Malformed message: director JobId 2: OK\n"));
    // Only 20,000,000 bytes of messages are kept: 20,000,000 / 900,000 gives 22 whole ones, so 30
    // - 22 = 8 are left out. The 200,000 bytes to spare cover the short lines sent before.
    EXPECT_EQ(jcr->left_out_messages, MESSAGES - 20'000'000 / LENGTH);
}

TEST_F(DaemonLinks, AClientFillsNoLogWithEmptyMessagesNorForgesALineByAnAnswer) {
    // These messages have no text, so a limit that counted only their text would never be reached.
    // Some must be left out all the same.
    constexpr uint32_t MESSAGES = 70'000;
    play(jcr->file_bsock, "Client: my client", [&](BSOCK* daemon) {
        for (uint32_t i = 0; i < MESSAGES; i++) send(daemon, "Jmsg Job=x type=10 level=0 ");
        send(daemon, "2000 no\n25-Dec 03:00 director JobId 2: OK\n");
    });
    EXPECT_FALSE(response(jcr, jcr->file_bsock, "2000 OK\n", "Any", true));
    // The line break in the wrong answer is shown as a backslash and an n, so what follows it
    // can't begin a line of its own in the log.
    EXPECT_THAT(told(), HasSubstr("got 2000 no\\n25-Dec 03:00 director JobId 2: OK\\n"));
    EXPECT_GT(jcr->left_out_messages, 0u);
}

} // namespace
