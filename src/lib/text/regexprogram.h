// The program that a pattern is compiled to, for the three files of the engine: regexengine.cc writes it, regexmap.cc
// looks through it, regexmatch.cc runs it.
//
// Each instruction is one byte and its operands. A displacement has two bytes, low byte first, signed, and counts from
// the end of its instruction.
#pragma once

#include "lib/text/regexengine.h"

enum RegexInstruction : unsigned char {
    Cend,
    Cline_begin,
    Cline_end,
    Cset,                // 32 bytes: bit c%8 of byte c/8 for each member c
    Cexact,              // the character
    Cany,                // anything but a newline
    Cgroup_open,         // register
    Cgroup_close,        // register
    Cbackref,            // register
    Cjump,               // displacement, as in all jumps
    Cloop_jump,          // end of a loop until the optimiser has looked at it
    Cfailure_jump,       // a failure behind it resumes at the target
    Cupdate_jump,        // renews the loop's failure point
    Cdummy_failure_jump, // enters a loop that must run once
    Cbuf_begin,
    Cbuf_end,
    Cword_begin,
    Cword_end,
    Cword_boundary,
    Cnot_word_boundary,
    Csyntax,     // class bits
    Cnot_syntax, // class bits
    Crepeat1,    // repeats the one instruction at the target
    Cnumber_of_instructions,
};

inline constexpr int JUMP_SIZE = 3;

// Size with operands; 0 for a byte that is no instruction.
constexpr int instruction_size(unsigned char code) {
    switch (code) {
    case Cset: return 33;
    case Cexact:
    case Cgroup_open:
    case Cgroup_close:
    case Cbackref:
    case Csyntax:
    case Cnot_syntax: return 2;
    case Cjump:
    case Cloop_jump:
    case Cfailure_jump:
    case Cupdate_jump:
    case Cdummy_failure_jump:
    case Crepeat1: return JUMP_SIZE;
    default: return code < Cnumber_of_instructions ? 1 : 0;
    }
}

// The instructions that Crepeat1 may repeat.
constexpr bool reads_one_character(unsigned char code) {
    return code == Cset || code == Cexact || code == Cany || code == Csyntax || code == Cnot_syntax;
}

// Where the jump at `at` leads.
inline int jump_target(const unsigned char* program, int at) {
    auto displacement = static_cast<int16_t>(program[at + 1] | program[at + 2] << 8);
    return at + JUMP_SIZE + displacement;
}

inline bool in_set(const unsigned char* set, unsigned char c) {
    return (set[c / 8] & (1 << (c % 8))) != 0;
}

// Adds to `map` the characters that a match of the code from `position` on may begin with. False, with the error text
// set, when the program is damaged.
bool first_characters(b_regex_t* re, int position, unsigned char* map, char* can_be_null);

// Rewrites the loops whose end is certain without backtracking. False when the program is damaged.
bool optimise_loops(b_regex_t* re);

inline constexpr char unknown_opcode[] = "Unknown regex opcode: memory corrupted?";
