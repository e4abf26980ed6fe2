#define OPENSSL_SUPPRESS_DEPRECATED // for Whirlpool
#include "libs/networking/NMFeedParameterController.h"

#include "libs/foundation/BundleInformation.h"
#include "libs/foundation/NMSystemProfiler.h"
#include "platform/data/UserDefaults.h"

#include <QLocale>
#include <openssl/whrlpool.h>

namespace vela {

namespace {

QVariantMap parameter(const char* key, const char* displayKey, const QVariant& value, const QVariant& displayValue) {
    return {{"key", key}, {"displayKey", displayKey}, {"value", value}, {"displayValue", displayValue}};
}

// Leaves out what has no value.
void add(QVariantList& to, const QString& key, const QString& displayKey, const QVariant& value) {
    const QString text = value.toString();
    if (!text.isEmpty()) to += parameter(key.toUtf8(), displayKey.toUtf8(), text, text);
}

QVariantList itemsOfType(const QVariantList& profile, const char* type) {
    return NMFeedParameterController::dictFromArray(profile, "_dataType", type).value("_items").toList();
}

void addGraphicsCard(QVariantList& to, int number, const QVariantMap& card) {
    const QString key = QStringLiteral("gpu%1").arg(number);
    add(to, key + "Model", "Graphics Card", card["sppci_model"]);
    add(to, key + "VRAM", "Video RAM", card["spdisplays_vram"]);
    const QVariantList displays = card["spdisplays_ndrvs"].toList();
    for (int i = 0; i < displays.size(); i++) {
        const QVariantMap display = displays[i].toMap();
        const QString displayKey = key + QStringLiteral("Display%1").arg(i);
        add(to, displayKey, QStringLiteral("Display %1").arg(i + 1), display["_name"]);
        add(to, displayKey + "Res", "Resolution", display["spdisplays_resolution"]);
    }
}

} // namespace

QVariantList NMFeedParameterController::feedParameters(bool sendingSystemProfile) {
    QVariantList result;
    if (!sendingSystemProfile) {
        const QVariantList languages = UserDefaults::standard().value("AppleLanguages").toList();
        add(result, "appName", "Application Name", localizedBundleName());
        add(result, "appVersion", "Application Version", bundleVersion());
        add(result, "lang", "Preferred Language", languages.value(0));
    }
    add(result, "versionString", "Version No.", shortVersionString());
    add(result, "locale", "Region", QLocale().name());
    result += feedTypeDescription();
    if (sendingSystemProfile) result += parametersOfProfile(NMSystemProfiler::generateSystemProfileArray());
    return result;
}

QVariantList NMFeedParameterController::parametersOfProfile(const QVariantList& systemProfile) {
    QVariantList result;
    add(result, "qtVersion", "QuickTime Version", NMSystemProfiler::quickTimeVersionString());
    const QVariantMap hardware = itemsOfType(systemProfile, "SPHardwareDataType").value(0).toMap();
    const QString serialNumber = hardware["serial_number"].toString();
    if (!serialNumber.isEmpty()) add(result, "ID", "UUID", whirlpoolHash(serialNumber));
    add(result, "totalCores", "CPU Cores (total)", hardware["number_processors"]);
    add(result, "busSpeed", "Bus Speed", hardware["bus_speed"]);
    const QVariantList cards = itemsOfType(systemProfile, "SPDisplaysDataType");
    for (int i = 0; i < cards.size(); i++) addGraphicsCard(result, i, cards[i].toMap());
    return result;
}

QVariantMap NMFeedParameterController::feedTypeDescription() {
    const bool isBeta = UserDefaults::standard().boolValue("SoftwareUpdateBetaVersion");
    return parameter("feedtype", "Application Type", isBeta ? 2 : 1, isBeta ? "Beta release" : "Final release");
}

QStringList NMFeedParameterController::profileDictKeys() {
    return {"key", "displayKey", "value", "displayValue"};
}

QVariantMap NMFeedParameterController::dictFromArray(const QVariantList& array, const QString& forKey,
                                                     const QVariant& withValue) {
    for (const QVariant& entry : array)
        if (entry.toMap().value(forKey) == withValue) return entry.toMap();
    return {};
}

QString whirlpoolHash(const QString& text) {
    const QByteArray bytes = text.toUtf8();
    QByteArray digest(WHIRLPOOL_DIGEST_LENGTH, 0);
    WHIRLPOOL(bytes.constData(), bytes.size(), reinterpret_cast<unsigned char*>(digest.data()));
    return QString::fromLatin1(digest.toHex().toUpper());
}

} // namespace vela
