#pragma once

#include <QStringList>
#include <QVariantMap>

namespace vela {

// A set of resources with its information dictionary: the application's own, or that of a library or plug-in.
// Immutable, safe from any thread.
class Bundle {
public:
    // The application: its resources lie beside the build or in the installed share folder.
    static const Bundle& main();
    // "com.nemba.NMFoundation" and the like; none when no such bundle was registered.
    static const Bundle* withIdentifier(const QString& identifier);
    static void add(const Bundle& bundle);

    Bundle(QString path, QVariantMap information) : path_(std::move(path)), information_(std::move(information)) {}

    QString path() const { return path_; }
    QString resourcePath() const;
    QString plugInsPath() const;
    QString identifier() const;
    // The localized value of the key, else the plain one.
    QVariant information(const QString& key) const;
    const QVariantMap& informationDictionary() const { return information_; }
    // The file's path, or an empty text. Looks in the preferred language's folder first.
    QString resource(const QString& name, const QString& type, const QString& folder = {}) const;
    QStringList resources(const QString& type, const QString& folder = {}) const;
    // A text of the table in the preferred language; missing, it is `otherwise` or, without one, the key.
    QString localizedString(const QString& key, const QString& otherwise = {}, const QString& table = {}) const;
    QString preferredLocalization() const;

private:
    QString path_;
    QVariantMap information_;
};

// The folders of the application. Each exists when it is answered.
QString applicationSupportFolder(); // ends in the bundle identifier
QString cachesFolder();
QString temporaryFolder();

// What kind of system this is, for what asks it: 14.0 on "x86_64". Tests may set another.
struct SystemVersion {
    int major = 14, minor = 0, patch = 0;
    QString build = QStringLiteral("23A344");
    QString machine = QStringLiteral("x86_64");
    auto operator<=>(const SystemVersion& other) const {
        return std::tie(major, minor, patch) <=> std::tie(other.major, other.minor, other.patch);
    }
    bool operator==(const SystemVersion& other) const { return (*this <=> other) == 0; }
};
SystemVersion systemVersion();
void overrideSystemVersion(const SystemVersion& version);

} // namespace vela
