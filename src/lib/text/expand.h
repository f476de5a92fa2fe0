// A small template language: references to variables are replaced by values that the caller supplies.
//
//    $name  ${name}  ${pre${inner}}       a value; the name may itself be built from values
//    ${name[2*(1+1)-3]}                   one element of an array
//    ${name+}                             asks the caller to increment the variable after reading it
//    ${name:-none:u}                      the value run through operations, listed below
//    [text ${name[#]}]{start,step,end}    the text repeated for each index; without limits as long as there are values
//    \x                                   the character x without its meaning, kept as \x until the last var_unescape
//
//    :#                                   its length
//    :u  :l                               in upper, in lower case
//    :oS,E  :oS-N                         the characters S to E, or N from S on; counted from 0
//    :-word                               the word when it is undefined or empty
//    :+word                               the word unless it is empty
//    :*word                               the word when it is empty, otherwise nothing
//    :p/width/fill/l                      padded behind ('l'), before ('r') or on both sides ('c')
//    :s/search/replacement/flags          g all, i any case, m lines, t plain text instead of a regular expression
//    :y/a-z/A-Z/                          characters exchanged
//    :%name(argument)                     the caller's operation
//
// A context keeps only its configuration: threads may share it while that doesn't change.
#pragma once

#include <cstdarg>

#include "lib/core/types.h"

enum var_rc_t : int {
    VAR_OK = 0,
    VAR_ERR_INCOMPLETE_NAMED_CHARACTER = -1,
    VAR_ERR_INCOMPLETE_HEX = -2,
    VAR_ERR_INVALID_HEX = -3,
    VAR_ERR_OCTAL_TOO_LARGE = -4,
    VAR_ERR_INVALID_OCTAL = -5,
    VAR_ERR_INCOMPLETE_GROUPED_HEX = -7,
    VAR_ERR_INCORRECT_CLASS_SPEC = -8,
    VAR_ERR_INVALID_CONFIGURATION = -9,
    VAR_ERR_OUT_OF_MEMORY = -10,
    VAR_ERR_INCOMPLETE_VARIABLE_SPEC = -11,
    VAR_ERR_UNDEFINED_VARIABLE = -12,
    VAR_ERR_INPUT_ISNT_TEXT_NOR_VARIABLE = -13,
    VAR_ERR_UNKNOWN_COMMAND_CHAR = -14,
    VAR_ERR_MALFORMATTED_REPLACE = -15,
    VAR_ERR_UNKNOWN_REPLACE_FLAG = -16,
    VAR_ERR_INVALID_REGEX_IN_REPLACE = -17,
    VAR_ERR_MISSING_PARAMETER_IN_COMMAND = -18,
    VAR_ERR_EMPTY_SEARCH_STRING = -19,
    VAR_ERR_MISSING_START_OFFSET = -20,
    VAR_ERR_INVALID_OFFSET_DELIMITER = -21,
    VAR_ERR_RANGE_OUT_OF_BOUNDS = -22,
    VAR_ERR_OFFSET_OUT_OF_BOUNDS = -23,
    VAR_ERR_OFFSET_LOGIC = -24,
    VAR_ERR_MALFORMATTED_TRANSPOSE = -25,
    VAR_ERR_TRANSPOSE_CLASSES_MISMATCH = -26,
    VAR_ERR_EMPTY_TRANSPOSE_CLASS = -27,
    VAR_ERR_INCORRECT_TRANSPOSE_CLASS_SPEC = -28,
    VAR_ERR_MALFORMATTED_PADDING = -29,
    VAR_ERR_MISSING_PADDING_WIDTH = -30,
    VAR_ERR_EMPTY_PADDING_FILL_STRING = -31,
    VAR_ERR_UNKNOWN_QUOTED_PAIR_IN_REPLACE = -32,
    VAR_ERR_SUBMATCH_OUT_OF_RANGE = -33,
    VAR_ERR_INVALID_ARGUMENT = -34,
    VAR_ERR_INVALID_CHAR_IN_INDEX_SPEC = -36, // -35 and -38 have texts, but nothing returns them
    VAR_ERR_INCOMPLETE_INDEX_SPEC = -37,
    VAR_ERR_UNCLOSED_BRACKET_IN_INDEX = -39,
    VAR_ERR_DIVISION_BY_ZERO_IN_INDEX = -40,
    VAR_ERR_UNTERMINATED_LOOP_CONSTRUCT = -41,
    VAR_ERR_INVALID_CHAR_IN_LOOP_LIMITS = -42,
    VAR_ERR_MALFORMED_OPERATION_ARGUMENTS = -43,
    VAR_ERR_UNDEFINED_OPERATION = -44, // for operation callbacks
    VAR_ERR_FORMATTING_FAILURE = -45,
};

struct var_st;
using var_t = var_st;

// Supplies the value of a variable. `increment`: the reference asks for it; `index` is 0 without one. With *capacity 0
// the text stays the callback's; else it is tracked memory of that size, which the expansion frees. Returns VAR_OK,
// VAR_ERR_UNDEFINED_VARIABLE, or a code that stops the expansion. `name` doesn't end with a NUL.
using var_cb_value_t = var_rc_t(var_t* var, void* context, const char* name, int name_length, int increment, int index,
                                const char** value, int* length, int* capacity);

// Carries out ":%name(argument)" on a value, and returns the new one as above. `argument` is null without parentheses.
using var_cb_operation_t = var_rc_t(var_t* var, void* context, const char* name, int name_length, const char* argument,
                                    int argument_length, const char* value, int value_length, const char** result,
                                    int* result_length, int* result_capacity);

struct var_syntax_rec {
    char escape_char;
    char var_char;
    char open_char;
    char close_char;
    char index_open_char; // 0: no indexes and loops
    char index_close_char;
    char loop_index_char; // 0: none
    const char* name_class;
};
inline constexpr var_syntax_rec var_syntax_default = {'\\', '$', '{', '}', '[', ']', '#', "a-zA-Z0-9_"};

enum var_config_t : int {
    VAR_SET_SYNTAX = 0,             // const var_syntax_rec*
    VAR_SET_VALUE_CALLBACK = 1,     // var_cb_value_t*, void* context
    VAR_SET_OPERATION_CALLBACK = 2, // var_cb_operation_t*, void* context
};

var_rc_t var_create(var_t** var); // with the default syntax
var_rc_t var_destroy(var_t* var);
var_rc_t var_config(var_t* var, var_config_t what, ...);

// Expands input[0, input_length). The result is tracked memory with a NUL, for the caller to free; `result_length` may
// be null. With `force` an undefined variable is an error, else its reference stays as it is. After a failure
// `result_length` says how much of the input was read before it.
var_rc_t var_expand(var_t* var, const char* input, int input_length, char** result, int* result_length, int force);

// Resolves escapes: \n \t \r \xHH \x{HHHH...} \OOO, and with `all` also the backslash before any other character. The
// output holds input_length + 1 bytes and may be the input.
var_rc_t var_unescape(var_t* var, const char* input, int input_length, char* output, int output_size, int all);

// Expands a text of at most 5,000 characters that is formatted first, with %s, %d, %c and %%.
var_rc_t var_format(var_t* var, char** result, int force, const char* format, ...);
var_rc_t var_formatv(var_t* var, char** result, int force, const char* format, va_list arguments);

const char* var_strerror(var_t* var, var_rc_t code);
