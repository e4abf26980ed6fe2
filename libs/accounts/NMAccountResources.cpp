#include "libs/accounts/NMAccountResources.h"

#include "libs/accounts/NMAccountConstants.h"
#include "libs/accounts/web/Answers.h"
#include "libs/foundation/BundleInformation.h"
#include "platform/ui/Images.h"

namespace vela::NMAccountResources {

QString appId() {
    return textOf(infoDict().value("CFBundleIdentifier"));
}

QString appVersion() {
    return textOf(infoDict().value(kNSBundleVersionKey)).remove('M');
}

QIcon accountsIcon() {
    return imageNamed(NMAccountConstants::Resources::accountPreferencesImageName);
}

} // namespace vela::NMAccountResources
