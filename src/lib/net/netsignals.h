// The signals of all framed connections: negative length words that announce something and carry no body. Every number
// that one of the daemons or a console puts on the wire stands here; peers rely on them.
#pragma once

#include "lib/core/types.h"

enum NetSignal : int32_t {
    BNET_EOD = -1,         // end of the data of this phase
    BNET_EOD_POLL = -2,    // the same, and the peer wants an answer
    BNET_STATUS = -3,      // asks for a status answer
    BNET_TERMINATE = -4,   // ends the conversation
    BNET_POLL = -5,        // asks for a sign of life
    BNET_HEARTBEAT = -6,   // keeps an idle connection alive during a lengthy operation
    BNET_HB_RESPONSE = -7, // answers a heartbeat
    BNET_CLOCK_QUERY = -9, // file daemon to director: what is your clock? answered "btime %s\n"

    // From the director to a console in API mode, so that a program can tell texts and questions apart.
    BNET_LIST_BEGIN = -11,       // a numbered choice list follows
    BNET_LIST_END = -12,         // the choice list is complete
    BNET_COMMAND_FAILED = -14,   // the command ended with a failure
    BNET_COMMAND_DONE = -15,     // the command ended well
    BNET_COMMAND_START = -16,    // a command starts
    BNET_MESSAGES_WAITING = -17, // messages for the console wait
    BNET_READY_PROMPT = -18,     // the director waits for the next command line
    BNET_PICK_INPUT = -19,       // the director waits for a choice
    BNET_WARNING_TEXT = -20,     // the next message is a warning
    BNET_ERROR_TEXT = -21,       // the next message is an error
    BNET_INFO_TEXT = -22,        // the next message is information
    BNET_RUN_SUMMARY = -23,      // the summary of a job that is about to run follows
    BNET_YES_NO_INPUT = -24,     // the director waits for yes or no
    BNET_TREE_BEGIN = -25,       // the selection of files to restore starts
    BNET_TREE_END = -26,         // the selection of files to restore is over
    BNET_SUB_PROMPT = -27,       // a prompt inside a dialogue was sent
    BNET_TEXT_INPUT = -28,       // the director waits for a line of text
};
