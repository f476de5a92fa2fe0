// Regular expressions of configurations and file sets: an administrator's own, which may hold back references and run for
// each file of a backup. Those of consoles and other daemons go through bounded_pattern.h.
//
// The system's regcomp copies what is repeated ("a{1000}" is a thousand nodes, each "+" doubles what stands before it),
// compares all branches with each other, and calls itself for each open group. So a line of text could cost a host's
// memory, or a daemon its stack.
#pragma once

#include <regex.h>

// Takes the place of regcomp for them: the same arguments and results; REG_ESIZE for a pattern that costs too much.
// `options` include REG_EXTENDED.
int compile_pattern(regex_t* compiled, const char* pattern, int options);
