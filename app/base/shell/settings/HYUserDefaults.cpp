#include "app/base/shell/settings/HYUserDefaults.h"

#include "platform/data/Bundle.h"
#include "platform/data/Json.h"
#include "platform/data/UserDefaults.h"
#include "platform/data/Values.h"

namespace vela {

namespace {

// The fallback format lives in a dictionary that the capture devices share.
const QString fallbackFormatKey = QStringLiteral("HYDeviceDefaultFallbackVideoFormat");
const QString deviceDefaultsKey = QStringLiteral("HYDeviceDefaults");

} // namespace

QVariant HYUserDefaults::userDefaultForKey(const QString& key) {
    const auto& defaults = UserDefaults::standard();
    if (key != fallbackFormatKey) return defaults.value(key);
    return mapValue(defaults.value(deviceDefaultsKey)).value_or(QVariantMap()).value(key);
}

void HYUserDefaults::setUserDefault(const QVariant& value, const QString& key) {
    if (key != fallbackFormatKey) return UserDefaults::standard().setValue(key, value);
    UserDefaults::standard().updateValue(deviceDefaultsKey, [&](const QVariant& stored) {
        QVariantMap devices = mapValue(stored).value_or(QVariantMap());
        devices.insert(key, value.isValid() ? value : jsonNull());
        return devices;
    });
}

QSizeF HYUserDefaults::userDefaultSizeForKey(const QString& key) {
    const auto text = stringValue(userDefaultForKey(key));
    return (text ? sizeFromString(*text) : std::nullopt).value_or(QSizeF(0, 0));
}

void HYUserDefaults::setUserDefaultSize(const QSizeF& size, const QString& key) {
    setUserDefault(stringFromSize(size), key);
}

void HYUserDefaults::registerUserDefaults() {
    const QString callServiceKey = QStringLiteral("velaDialDebugBackendURL"); // set by whoever builds the application
    UserDefaults::standard().registerDefaults({
        {QStringLiteral("RecentRecordingsWindowShowAutomatically"), true},
        {QStringLiteral("HYUserDefaultsOpenCompositionParameterViewHorizontally"), true},
        {QStringLiteral("HYUserDefaultsDisplayVelacastNewsBadge"), true},
        {QStringLiteral("HYUserDefaultsEnableKioskMode"), true},
        {QStringLiteral("MovieRecordingDelay"), 0.0},
        {QStringLiteral("HYUserDefaultsCommentWindowFloatingMode"), true},
        {QStringLiteral("ZoomUseProgramOutVirtualCamera"), true},
        {callServiceKey, Bundle::main().information(callServiceKey).toString()},
    });
    UserDefaults::standard().setValue(QStringLiteral("NSAppSleepDisabled"), true);
}

void HYUserDefaults::clearUserDefaults() {
    UserDefaults::standard().removeAll();
}

} // namespace vela
