#include "app/base/shell/errors/HYRequirementError.h"

namespace vela {

const QStringList& HYRequirementError::accountRequirements() {
    static const QStringList providers{"Nemba Connect", "Facebook", "Twitch", "YouTube"};
    return providers;
}

std::optional<Error>
HYRequirementError::errorForRequirement(const QString& requirement,
                                        const std::function<bool(const QString& provider)>& accountExists) {
    if (!accountRequirements().contains(requirement) || accountExists(requirement)) return std::nullopt;
    return Error::describing(
        {}, 0, requirement + QStringLiteral(" Account Required"),
        QStringLiteral("This template requires a %1 account.\nGo to velaCast Menu -> Preferences -> Accounts and add a "
                       "%1 account. If you don't have a %1 account yet, you can create a new one there as well.")
            .arg(requirement));
}

} // namespace vela
