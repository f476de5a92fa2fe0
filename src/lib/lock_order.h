// The order of all locks of the system. A thread that holds one takes only others that stand further down; locks of one
// line exclude each other: never hold two of them, unless the line says so. Whoever adds a lock adds it here.
//
//   programs
//    0  reload mutex                  director/config               one reload at a time; taken with nothing held
//    1  job-start lock                lib/job/jcr.h                 lock_jobs(); re-entrant
//    2  resource lock                 config/res.h                  LockRes(); re-entrant
//    3  job queue, scheduler lists    director/job
//       lists for clients             director/job/daemon_links.h   shared while a client reads one
//    4  catalog driver mutex          cats/mysql.cc                 list of handles, opening and closing
//       browsing tables               cats/browse_cache.cc          one build at a time
//       purges for space              director/job/volumes          one job at a time; waited for with no handle held
//    5  catalog handle lock           cats/handle.h                 re-entrant; one handle at a time
//       new volumes                   director/job/volumes          one job at a time names or moves a volume
//       purges                        director/console/purge        one purge at a time
//    6  catalog names                 cats/file_writer.cc           new paths and file names
//       new rows of files             cats/file_writer.h            taken with 5 held, kept when 5 is given back
//   storage daemon
//    7  acquire mutexes               storage/device/device.h       one for writing and one for reading
//    8  reservations lock             storage/daemon/reservation    re-entrant
//    9  device mutex                  storage/device/device.h       one device at a time
//   10  volume-list lock              storage/daemon/reservation    re-entrant
//   11  read-list lock, changer lock  storage/daemon
//   12  volcat_mutex, spool_mutex     storage/device/device.h       of a device
//       store_mutex                   storage/device/device.h       of a device; held while the disk works
//   13  dcrs_mutex                    storage/device/device.h       of a device; nothing is called while it is held
//   file daemon
//       machines                      plugins/kvm/machine_turns.h   held while images change
//       vSphere servers               plugins/vsphere/session.h     held while a server works
//       disk library                  plugins/vsphere/vddk_wrapper  held while it opens or closes a disk
//   library
//   14  connection locks              lib/net/socket_link.h         send before receive
//   15  watchdog lock                 lib/core/timers.h             held while callbacks run; re-entrant
//   16  job chain lock                lib/job/jcr.cc                only for one step along the chain
//   17  job record lock               lib/job/jcr.h                 JCR::mutex; one record at a time
//   18  message queue of a job        lib/job/jcr.h                 msg_queue_mutex
//   19  pool mutex                    lib/core/pool.h
//   20  allocator mutex               lib/core/memory.h
//
// Any mutex that isn't named here guards a few fields of one module, and only 19 and 20 are taken inside it. The
// counters' one (director/config/generation.h) also lets in those that pin a configuration.
//
// What follows from it:
// - Starting and stopping a timer takes 15. So a thread that holds a job record's lock or the chain lock starts none.
// - Callbacks of the watchdog hold 15: they take neither 1 to 14, nor wait, send or deliver a message (Qmsg is right).
// - new_jcr takes 1, so never call it with any other lock held, unless 1 is held already.
// - The last free_jcr of a record delivers messages, closes connections and catalog handles. So hold 1 or nothing when
//   you give back a use that may be the last. Walks along the chain may be done under 2 to 15: a release that falls to
//   one of their steps runs on a thread of its own.
// - Jmsg delivers: it sends, writes files and runs commands. Under 2 and everything below it, use Qmsg.
// - Nothing of 1 to 13 is held while waiting for a peer, except where the header of that lock says so.
#pragma once
