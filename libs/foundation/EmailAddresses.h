#pragma once

#include "platform/object/Result.h"

namespace vela {

// Blanks and line breaks around the address don't count. Only tests call this.
bool isValidEmailAddress(const QString& address);
// Checks the address; an error tells the user in two texts what is wrong, and where.
Result<void> isValidEmailAddressWithError(const QString& address);

inline const QString NMEmailValidationErrorDomain = QStringLiteral("NMEmailValidationErrorDomain");

} // namespace vela
