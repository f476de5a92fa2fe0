// Regular expressions that come from outside: a console, a director, a bootstrap, a configuration. The system's regcomp
// copies what is repeated ("a{1000}" is a thousand nodes, each "+" doubles what stands before it), compares all
// branches with each other, and calls itself for each open group. So a line of text could cost a host's memory, or a
// daemon its stack.
#pragma once

#include <regex.h>

// Takes the place of regcomp for them: the same arguments and results; REG_ESIZE for a pattern that costs too much.
// `options` include REG_EXTENDED.
int compile_pattern(regex_t* compiled, const char* pattern, int options);

// What compile_pattern asks first. For several patterns in one text it holds for all of them together.
bool is_affordable_pattern(const char* pattern);
