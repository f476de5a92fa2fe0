// What the two halves of the template language share: expand.cc reads texts, references, indexes and loops,
// expand_ops.cc the operations behind ':'. Nobody else needs this.
//
// Every parser gets the input [p, end), and returns how many characters it has read (0: not its kind of text) or a
// negative var_rc_t.
#pragma once

#include <optional>
#include <stdexcept>
#include <string>

#include "lib/text/expand.h"

// A value; none when the variable is undefined.
using tokenbuf_t = std::optional<std::string>;

struct var_st {
    var_syntax_rec syntax;
    bool name_table[256]; // bytes that may form a name
    var_cb_value_t* value_cb;
    void* value_ctx;
    var_cb_operation_t* operation_cb;
    void* operation_ctx;

    bool in_name(char c) const { return name_table[static_cast<unsigned char>(c)]; }
};

// State of one nesting level; a deeper one begins as a copy.
struct var_parse_st {
    bool force_expand; // an undefined variable is an error
    bool in_loop;      // inside a loop's body: an undefined variable is empty there
    bool in_operand;   // inside an integer expression: but here it has to show
    bool length_only;  // the text is read over once more, without asking for values
    int lookup_count;  // uses of the loop index, less the undefined variables
    int loop_index;
    int depth;
};

// No text that the expansion makes gets longer than this by much: a few characters of a template may ask for gigabytes.
// var_expand turns the exception into VAR_ERR_OUT_OF_MEMORY.
inline constexpr size_t MAX_EXPANDED = 1000000;
inline void check_expanded(size_t length) {
    if (length > MAX_EXPANDED) throw std::length_error("expanded text");
}

// Refuses input that is nested too deeply for the stack.
class Nesting {
public:
    explicit Nesting(var_parse_st& ctx) : depth_(ctx.depth) { depth_++; }
    ~Nesting() { depth_--; }
    Nesting(const Nesting&) = delete;
    Nesting& operator=(const Nesting&) = delete;
    bool too_deep() const { return depth_ > 200; }

private:
    int& depth_;
};

int parse_variable(var_t* var, var_parse_st& ctx, const char* p, const char* end, tokenbuf_t& value);
int parse_operation(var_t* var, var_parse_st& ctx, const char* p, const char* end, tokenbuf_t& value);

// Plain text up to one of the characters in `stops`. An escape character keeps the next one from being looked at; both
// stay in the text, which is appended to `text`.
int parse_text(const var_t* var, const char* p, const char* end, std::string_view stops, std::string& text);

// Expands "a-z" in a class of characters; false when a range runs backwards.
bool expand_class(std::string_view description, std::string& characters);

// Takes over what a callback returned.
void take_callback_text(const char* text, int length, int capacity, tokenbuf_t& value);
