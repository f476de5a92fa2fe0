// The console's commands: one handler for each, in files of their own, and the tables in commands.cc that find them.
//
// A handler gets the session, whose arguments are parsed (ua->argk, ua->argv), and the command line as it was typed;
// the line stays valid while the handler reads answers into ua->cmd. It reports everything to the console itself and
// returns 0 when the command failed, which only tells a program on the other side (BNET_COMMAND_FAILED).
//
// It runs under a ConfigurationHold: resources that it has looked up stay until it returns, also across a reload.
#pragma once

#include "director/console/console.h"

using CommandHandler = int(UAContext* ua, const char* cmd);

// --- Text commands --------------------------------------------------------------------------------------------------

CommandHandler help_cmd, quit_cmd, version_cmd;                     // commands.cc
CommandHandler qhelp_cmd;                                           // the answer to .help, for programs
CommandHandler autodisplay_cmd, gui_cmd, messagescmd, qmessagescmd; // output.cc
CommandHandler add_cmd, create_cmd, delete_cmd;                     // volumes/records.cc
CommandHandler list_cmd, llist_cmd, show_cmd;                       // reports/list.cc
CommandHandler estimate_cmd;                                        // run/estimate.cc
CommandHandler label_cmd, relabel_cmd;                              // volumes/label.cc
CommandHandler querycmd, sqlquerycmd;                               // reports/query.cc
CommandHandler status_cmd;                                          // reports/status.cc
CommandHandler restore_cmd;                                         // restore/restore.cc
CommandHandler filerestore_cmd, orarestore_cmd;                     // restore/pmrestore.cc
CommandHandler run_cmd;                                             // run/run.cc
CommandHandler prunecmd;                                            // purge/prune_cmd.cc
CommandHandler purge_cmd, truncate_cmd;                             // purge/purge_cmd.cc
CommandHandler update_cmd;                                          // volumes/update.cc

// control.cc. cancel and stop share a handler: get_command(ua->cmd_index) tells which it is.
CommandHandler cancel_cmd, disable_cmd, enable_cmd, memory_cmd, reload_cmd, time_cmd, use_cmd, var_cmd, wait_cmd;

// daemon_cmds.cc
CommandHandler automount_cmd, mount_cmd, release_cmd, setbwlimit_cmd, setdebug_cmd, setip_cmd, trace_cmd, unmount_cmd;

// --- Dot commands, for programs -------------------------------------------------------------------------------------

// dotcmds.cc
CommandHandler api_cmd, backupscmd, clientscmd, catalogscmd, defaultscmd, admin_cmds, filesetscmd, dot_help_cmd,
    jobscmd, levelscmd, getmsgscmd, msgscmd, poolscmd, dot_quit_cmd, putfile_cmd, schedulescmd, sql_cmd, storagecmd,
    volstatuscmd, mediacmd, mediatypescmd, locationscmd, aopcmd, typescmd;

// reports/browse.cc
CommandHandler dot_bvfs_update, dot_bvfs_lsdirs, dot_bvfs_lsfiles, dot_bvfs_versions, dot_bvfs_get_volumes,
    dot_bvfs_get_jobids, dot_bvfs_restore, dot_bvfs_cleanup, dot_bvfs_clear_cache, dot_bvfs_decode_lstat;

CommandHandler dot_status_cmd; // reports/status.cc
