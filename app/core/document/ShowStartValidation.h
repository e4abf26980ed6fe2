#pragma once

#include "app/core/document/ShowTroubles.h"

#include <optional>

namespace vela {

struct ShowStartValidationError {
    QString title, reason, recoverySuggestion;
};

// Tells which outputs with a picture will not go live with the show, or that there are no outputs at all; and what is
// wrong with those that are to, and what else `isWrong`.
std::optional<ShowStartValidationError> validateShowStartFor(const QList<Ref<HYOutputDestination>>& outputs,
                                                             NamedTroubles isWrong = {});

} // namespace vela
