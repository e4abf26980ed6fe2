#pragma once

#include <QUrl>
#include <QVariantMap>

// What the information dictionary of a bundle says about its names and versions. Without an identifier the application
// itself is meant; a bundle that is not known has no information.

namespace vela {

inline const QString kCompanyName = QStringLiteral("Nemba");
inline const QString kNMFoundationIdentifier = QStringLiteral("com.nemba.NMFoundation");

// Keys of the dictionary.
inline const QString kNSBundleNameKey = QStringLiteral("CFBundleName");
inline const QString KNSBundleDisplayNameKey = QStringLiteral("CFBundleDisplayName");
inline const QString kNSBundleExecutalbeKey = QStringLiteral("CFBundleExecutable");
inline const QString kNSBundleVersionKey = QStringLiteral("CFBundleVersion");
inline const QString kNSShortVersionStringKey = QStringLiteral("CFBundleShortVersionString");
inline const QString kNSBundleIconFileKey = QStringLiteral("CFBundleIconFile");
inline const QString kNSBundleHelpBookNameKey = QStringLiteral("CFBundleHelpBookName");
inline const QString kNMBuildStyleKey = QStringLiteral("NMBuildStyle");
inline const QString kNMCompanyHostKey = QStringLiteral("NMCompanyHost");

// What stands there in a build that was never given a revision or a style. It reads as revision 999999, style "Debug".
inline const QString kNMRevisionPlaceholderString = QStringLiteral("REVISION_NUMBER_PLACEHOLDER");
inline const QString kMaxRevisionNumber = QStringLiteral("999999");
inline const QString kNMBuildStylePlaceholderString = QStringLiteral("BUILD_STYLE_PLACEHOLDER");
inline const QString kNMBuildStyleDebug = QStringLiteral("Debug");

QVariantMap infoDict(const QString& identifier = {});
QString bundleName(const QString& identifier = {});
QString localizedBundleName(const QString& identifier = {});
QString bundleDisplayName(const QString& identifier = {});
QString localizedBundleDisplayName(const QString& identifier = {});
QString bundleExecutable(const QString& identifier = {});
QString bundleIconFile(const QString& identifier = {});
QString bundleHelpBookName(const QString& identifier = {});
QString buildStyle(const QString& identifier = {});
// The revision, such as "123456", and the version that users know, such as "6.2".
QString bundleVersion(const QString& identifier = {});
int bundleVersionAsNumber(const QString& identifier = {});
QString shortVersionString(const QString& identifier = {});
int majorVersion(const QString& identifier = {});
// Development, alpha and beta versions, and all below 1.
bool isPrereleaseVersion(const QString& identifier = {});

// "Version 6.2 (Rev. 12345-F54321-R)": the bundle's version and revision, this library's revision, the style.
QString versionString(const QString& identifier = {});
// The name, with the maker's in front unless it begins with it.
QString fullProductName(const QString& identifier = {});
QString appStoreFullProductName(const QString& identifier = {});
// A text of this library in the user's language.
QString foundationString(const QString& key, const QString& otherwise);
// "extra" of "com.nemba.velaCast.extra"; empty when the identifier has less than four components.
QString appStoreLastBundleComponent(const QString& identifier = {}); // only tests call it
// The page about the application on the maker's web site.
QUrl nembaConnectURL(); // only tests call it

// Whether the path begins with that of the application's bundle.
bool isPathInBundle(const QString& path);

} // namespace vela
