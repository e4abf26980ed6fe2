#pragma once

#include "app/core/document/ShowTroubles.h"

#include <optional>

namespace vela {

struct ShowStartValidationError {
    QString title, reason, recoverySuggestion;
    bool isOfChoice = false; // some of it is as the user has chosen, who need not be told each time
};

// Tells which outputs with a picture will not go live with the show, or that there are no outputs at all; and what is
// wrong with those that are to, and what else `isWrong`. The user may know his choice of outputs.
std::optional<ShowStartValidationError> validateShowStartFor(const QList<Ref<HYOutputDestination>>& outputs,
                                                             NamedTroubles isWrong = {}, bool knowsChoice = false);

} // namespace vela
