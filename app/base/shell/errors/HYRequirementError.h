#pragma once

#include "platform/object/Result.h"

#include <QStringList>
#include <functional>

namespace vela {

// What a document template lacks: a service account that the user has not added yet.
class HYRequirementError {
public:
    // The providers whose accounts a template can require.
    static const QStringList& accountRequirements();
    // None when the requirement is not one of these, or is met. `accountExists` asks the account manager.
    static std::optional<Error> errorForRequirement(const QString& requirement,
                                                    const std::function<bool(const QString& provider)>& accountExists);
};

} // namespace vela
