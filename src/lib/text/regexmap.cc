// What a compiled pattern can begin with, and the loops that this makes simpler. The daemons use lib/text/pattern.h and
// bounded_pattern.h instead.
#include <cstring>
#include <vector>

#include "lib/text/regexprogram.h"

// Collects the bytes that a match can begin with from a given place in the program, by following
// each way through it up to the first instruction that reads a character. The results are only
// added to `map` and `can_be_null`, so callers clear both first. b_re_compile_fastmap asks this
// for the whole program, to let searches skip hopeless positions. optimise_loops, the compiler's
// last step, asks it for the code behind each loop and compares the answer with the loop's body,
// to replace every Cloop_jump by a more definite instruction.
bool first_characters(b_regex_t* re, int position, unsigned char* map, char* can_be_null) {
    const unsigned char* program = re->buffer;
    std::vector<bool> reached(static_cast<size_t>(re->used));
    std::vector<int> waiting{position};
    auto jump_to = [&](int target) {
        // A target is queued only once, which is what ends the walk in a program with loops.
        if (target < 0 || target >= re->used || reached[static_cast<size_t>(target)]) return;
        reached[static_cast<size_t>(target)] = true;
        waiting.push_back(target);
    };
    auto add_all = [&](auto wanted) {
        for (int c = 0; c < 256; c++) {
            map[c] |= wanted(static_cast<unsigned char>(c));
        }
    };
    auto any = [](unsigned char) { return true; };
    while (!waiting.empty()) {
        int at = waiting.back();
        waiting.pop_back();
        for (bool more = true; more;) {
            if (at < 0 || at >= re->used || instruction_size(program[at]) == 0) {
                re->errmsg = unknown_opcode;
                return false;
            }
            const unsigned char* operand = program + at + 1;
            more = false;
            switch (program[at]) {
            case Cend: *can_be_null = 1; break;
            case Cexact: map[*operand] = 1; break;
            case Cany: add_all([](unsigned char c) { return c != '\n'; }); break;
            case Cset: add_all([&](unsigned char c) { return in_set(operand, c); }); break;
            case Csyntax: add_all([&](unsigned char c) { return (b_re_syntax_table[c] & *operand) != 0; }); break;
            case Cnot_syntax: add_all([&](unsigned char c) { return (b_re_syntax_table[c] & *operand) == 0; }); break;
            // What the group will hold isn't known here: any byte may come, or none at all.
            case Cbackref:
                add_all(any);
                *can_be_null = 1;
                break;
            case Cline_end:
                map['\n'] = 1;
                // Mustn't weaken a 1 that another way through the program has set.
                if (*can_be_null == 0) *can_be_null = 2;
                break;
            case Cjump:
            case Cloop_jump:
            case Cupdate_jump:
            case Cdummy_failure_jump: jump_to(jump_target(program, at)); break;
            case Cfailure_jump:
                // Both ways are possible: the target waits its turn while the walk goes on behind
                // the jump.
                jump_to(jump_target(program, at));
                more = true;
                break;
            case Cgroup_open:
            case Cgroup_close:
            case Crepeat1: more = true; break;
            default: // tests that read nothing
                add_all(any);
                more = true;
            }
            at += instruction_size(program[at]);
        }
    }
    return true;
}

void b_re_compile_fastmap(b_regex_t* re) {
    if (!re->fastmap || re->fastmap_accurate || re->used == 0) return;
    memset(re->fastmap, 0, 256);
    re->can_be_null = 0;
    if (!first_characters(re, 0, re->fastmap, &re->can_be_null)) return;
    // Only the very first instruction counts. ^a|b begins with a failure jump and stays 0, since
    // its second alternative may match anywhere.
    re->anchor = re->buffer[0] == Cline_begin ? 1 : re->buffer[0] == Cbuf_begin ? 2 : 0;
    re->fastmap_accurate = true;
}

// --- Loops ----------------------------------------------------------------------------------------------------------

namespace {

enum class LoopKind { plain, certain, single, damaged };

// When no text can both go on with the loop and leave it, backtracking into it is useless. `body` to `end` is the
// loop's body, `follow` what may come behind the loop.
LoopKind kind_of_loop(const unsigned char* program, int body, int end, const unsigned char* follow) {
    int count = 0;
    bool first_found = false;
    for (int at = body; at < end; at += instruction_size(program[at]), count++) {
        const unsigned char* operand = program + at + 1;
        switch (program[at]) {
        case Cline_begin:
        case Cline_end:
        case Cbuf_begin:
        case Cbuf_end:
        case Cword_begin:
        case Cword_end:
        case Cword_boundary:
        case Cnot_word_boundary:
        case Cgroup_open:
        case Cgroup_close: continue;
        case Cexact:
            // Only the first instruction that reads a character is compared, because the byte at
            // that point decides between another round and leaving. In a*b it can't be both; in
            // a*ab it can, so the loop stays plain.
            if (!first_found && follow[*operand]) return LoopKind::plain;
            break;
        case Cany:
            for (int c = 0; c < 256 && !first_found; c++) {
                if (c != '\n' && follow[c]) return LoopKind::plain;
            }
            break;
        case Cset:
            for (int c = 0; c < 256 && !first_found; c++) {
                if (follow[c] && in_set(operand, static_cast<unsigned char>(c))) return LoopKind::plain;
            }
            break;
        case Cbackref:
        case Csyntax:
        case Cnot_syntax:
            if (!first_found) return LoopKind::plain;
            break;
        case Cjump:
        case Cloop_jump:
        case Cfailure_jump:
        case Cupdate_jump:
        case Cdummy_failure_jump:
        case Crepeat1: return LoopKind::plain;
        default: return LoopKind::damaged;
        }
        first_found = true;
    }
    if (!first_found) return LoopKind::plain;
    // Group marks and tests count as well, although they `continue`: the body of a* is single,
    // that of (a)* has three instructions and is only certain.
    return count == 1 ? LoopKind::single : LoopKind::certain;
}

} // namespace

bool optimise_loops(b_regex_t* re) {
    unsigned char* program = re->buffer;
    for (int at = 0; at < re->used; at += instruction_size(program[at])) {
        if (instruction_size(program[at]) == 0) return false;
        if (program[at] != Cloop_jump) continue;
        int body = jump_target(program, at) + JUMP_SIZE; // behind the loop's Cfailure_jump
        if (body < 0 || body >= re->used) {
            re->errmsg = "Regex VM jump out of bounds (failure_jump opt)";
            return false;
        }
        unsigned char follow[256] = {};
        char can_be_null = 0;
        LoopKind kind = LoopKind::plain;
        if (first_characters(re, at + JUMP_SIZE, follow, &can_be_null)) {
            kind = kind_of_loop(program, body, at, follow);
        } else {
            // Not knowing what follows only costs the shortcut. The text must go, because
            // b_regcomp takes any errmsg for a failure.
            re->errmsg = nullptr;
        }
        if (kind == LoopKind::damaged) return false;
        if (kind == LoopKind::plain) {
            // The target stays the loop's failure jump, so each round records a new way out to
            // fall back on.
            program[at] = Cjump;
            continue;
        }
        program[at] = kind == LoopKind::single ? Crepeat1 : Cupdate_jump;
        // These two kinds lead to the body itself, past the failure jump. In a*b the body is at 3
        // and the jump at 5: 3 - 8 = -5. It is nearer than the old target, so it fits into 16 bits
        // too.
        int displacement = body - (at + JUMP_SIZE);
        program[at + 1] = static_cast<unsigned char>(displacement);
        program[at + 2] = static_cast<unsigned char>(displacement >> 8);
    }
    return true;
}
