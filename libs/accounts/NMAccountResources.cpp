#include "accounts/NMAccountResources.h"

#include "accounts/NMAccountConstants.h"
#include "accounts/web/Answers.h"
#include "foundation/BundleInformation.h"
#include "ui/Images.h"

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
