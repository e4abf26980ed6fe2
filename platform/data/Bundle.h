#pragma once

#include <QStringList>
#include <QVariantMap>
#include <memory>
#include <optional>

namespace vela {

// A folder of resources with its information dictionary, "Info.plist": the application's own, or that of a library or
// plug-in. What depends on the language lies in folders like "de.lproj", string tables as JSON:
// "de.lproj/Document.json". Immutable, safe from any thread.
class Bundle {
public:
    // The application: its resources lie beside the build or in the installed share folder.
    static const Bundle& main();
    // "com.nemba.NMFoundation" and the like; none when no such bundle was registered. The application and the libraries
    // in its folder "Libraries" are registered from the start.
    static const Bundle* withIdentifier(const QString& identifier);
    // The first of an identifier stays.
    static void add(const Bundle& bundle);
    // The bundle at a path; none without a readable information dictionary.
    static std::optional<Bundle> atPath(const QString& path);

    Bundle(QString path, QVariantMap information);

    QString path() const { return path_; }
    QString resourcePath() const { return path_; }
    QString plugInsPath() const { return path_ + QStringLiteral("/PlugIns"); }
    QString identifier() const;
    // The localized value of the key, else the plain one.
    QVariant information(const QString& key) const;
    const QVariantMap& informationDictionary() const { return information_; }
    // The file's path, or an empty text. Looks in the preferred language's folder first. Without a type the name is
    // whole.
    QString resource(const QString& name, const QString& type, const QString& folder = {}) const;
    QStringList resources(const QString& type, const QString& folder = {}) const;
    // A text of the table in the preferred language; missing, it is `otherwise` or, without one, the key.
    QString localizedString(const QString& key, const QString& otherwise = {}, const QString& table = {}) const;
    QString preferredLocalization() const;

private:
    struct Strings;
    QVariantMap strings(const QString& table) const;

    QString path_;
    QVariantMap information_;
    std::shared_ptr<Strings> strings_; // read when asked for
};

} // namespace vela
