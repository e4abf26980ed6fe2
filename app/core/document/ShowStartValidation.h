#pragma once

#include "app/core/document/ShowTroubles.h"

#include <optional>

namespace vela {

class HYOutputDestination;

struct ShowStartValidationError {
    QString title, reason, recoverySuggestion;
};

// Tells which outputs with a picture will not go live with the show, or that there are no outputs at all; and what is
// wrong with those that will, and with `others`.
std::optional<ShowStartValidationError> validateShowStartFor(const QList<Ref<HYOutputDestination>>& outputs,
                                                             const QList<NamedTrouble>& others = {});

} // namespace vela
