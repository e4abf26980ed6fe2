#pragma once

#include "platform/object/Result.h"

#include <utility>

// Goes on with what a Result holds, or returns its error from the function where it stands:
//
//   TRY(const auto file, openFile(path));   // declares a variable, or sets one
//   TRY(file->write(bytes));
#define TRY(...) VELA_TRY_CHOOSE(__VA_ARGS__, VELA_TRY_VALUE, VELA_TRY_ONLY, )(__VA_ARGS__)

#define VELA_TRY_CHOOSE(first, second, form, ...) form
#define VELA_TRY_ONLY(result)                                                                                          \
    do {                                                                                                               \
        if (const auto tried = (result); !tried) return tried.error();                                                 \
    } while (false)
#define VELA_TRY_VALUE(declaration, result) VELA_TRY_AT(__LINE__, declaration, result)
#define VELA_TRY_AT(line, declaration, result) VELA_TRY_NAMED(line, declaration, result)
#define VELA_TRY_NAMED(line, declaration, result)                                                                      \
    auto tried##line = (result);                                                                                       \
    if (!tried##line) return tried##line.error();                                                                      \
    declaration = std::move(tried##line).value()
