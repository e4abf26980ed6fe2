#pragma once

#include "platform/object/Object.h"

#include <optional>

namespace vela {

class HYOutputDestination;

struct ShowStartValidationError {
    QString title, reason, recoverySuggestion;
};

// Tells which outputs with a picture will not go live with the show, or that there are no outputs at all.
std::optional<ShowStartValidationError> validateShowStartFor(const QList<Ref<HYOutputDestination>>& outputs);

} // namespace vela
