#include "libs/foundation/BundleInformation.h"

#include "libs/foundation/Versions.h"
#include "platform/data/Bundle.h"

#include <QRegularExpression>

namespace vela {

namespace {

const Bundle* bundle(const QString& identifier) {
    return identifier.isEmpty() ? &Bundle::main() : Bundle::withIdentifier(identifier);
}

QString plainText(const QString& identifier, const QString& key) {
    return infoDict(identifier).value(key).toString();
}

QString localizedText(const QString& identifier, const QString& key) {
    const Bundle* found = bundle(identifier);
    return found ? found->information(key).toString() : QString();
}

QString withMaker(const QString& name) {
    return name.startsWith(kCompanyName) ? name : QStringLiteral("%1 %2").arg(kCompanyName, name);
}

QString shortRevision(const QString& revision) {
    return revision.isEmpty() ? QStringLiteral("****") : revision.size() >= 6 ? revision.left(5) : revision;
}

} // namespace

QVariantMap infoDict(const QString& identifier) {
    const Bundle* found = bundle(identifier);
    return found ? found->informationDictionary() : QVariantMap();
}

QString bundleName(const QString& identifier) {
    return plainText(identifier, kNSBundleNameKey);
}

QString localizedBundleName(const QString& identifier) {
    return localizedText(identifier, kNSBundleNameKey);
}

QString bundleDisplayName(const QString& identifier) {
    const QString name = plainText(identifier, KNSBundleDisplayNameKey);
    return name.isEmpty() ? bundleName(identifier) : name;
}

QString localizedBundleDisplayName(const QString& identifier) {
    const QString name = localizedText(identifier, KNSBundleDisplayNameKey);
    return name.isEmpty() ? bundleDisplayName(identifier) : name;
}

QString bundleExecutable(const QString& identifier) {
    return plainText(identifier, kNSBundleExecutalbeKey);
}

QString bundleIconFile(const QString& identifier) {
    return plainText(identifier, kNSBundleIconFileKey);
}

QString bundleHelpBookName(const QString& identifier) {
    return plainText(identifier, kNSBundleHelpBookNameKey);
}

QString buildStyle(const QString& identifier) {
    const QString style = plainText(identifier, kNMBuildStyleKey);
    return style == kNMBuildStylePlaceholderString ? kNMBuildStyleDebug : style;
}

QString bundleVersion(const QString& identifier) {
    const QString version = plainText(identifier, kNSBundleVersionKey);
    return version == kNMRevisionPlaceholderString ? kMaxRevisionNumber : version;
}

int bundleVersionAsNumber(const QString& identifier) {
    return leadingNumber(bundleVersion(identifier));
}

QString shortVersionString(const QString& identifier) {
    return plainText(identifier, kNSShortVersionStringKey);
}

int majorVersion(const QString& identifier) {
    return leadingNumber(shortVersionString(identifier));
}

bool isPrereleaseVersion(const QString& identifier) {
    static const QRegularExpression pattern(QStringLiteral("[dab]|^0\\."), QRegularExpression::CaseInsensitiveOption);
    return shortVersionString(identifier).contains(pattern);
}

QString versionString(const QString& identifier) {
    const QString version = shortVersionString(identifier), style = buildStyle(identifier);
    return QStringLiteral("Version %1 (Rev. %2-F%3-%4)")
        .arg(version.isEmpty() ? QStringLiteral("*.*") : version, shortRevision(bundleVersion(identifier)),
             shortRevision(bundleVersion(kNMFoundationIdentifier)),
             style.isEmpty() ? QStringLiteral("*") : style.left(1));
}

QString fullProductName(const QString& identifier) {
    return withMaker(localizedBundleName(identifier));
}

QString appStoreFullProductName(const QString& identifier) {
    return withMaker(localizedBundleDisplayName(identifier));
}

QString foundationString(const QString& key, const QString& otherwise) {
    const Bundle* library = Bundle::withIdentifier(kNMFoundationIdentifier);
    return library ? library->localizedString(key, otherwise, QStringLiteral("NMFoundation")) : otherwise;
}

QString appStoreLastBundleComponent(const QString& identifier) {
    const QStringList components = (identifier.isEmpty() ? Bundle::main().identifier() : identifier).split('.');
    return components.size() >= 4 ? components.last() : QString();
}

QUrl nembaConnectURL() {
    const QString host = plainText({}, kNMCompanyHostKey);
    return QUrl(QStringLiteral("http://%1/contact/%2").arg(host, bundleName().toLower()));
}

bool isPathInBundle(const QString& path) {
    return path.startsWith(Bundle::main().path());
}

} // namespace vela
