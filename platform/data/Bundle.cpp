#include "platform/data/Bundle.h"

#include "platform/data/Files.h"
#include "platform/data/Json.h"
#include "platform/data/PropertyList.h"
#include "platform/data/UserDefaults.h"
#include "platform/data/Values.h"
#include "platform/threads/Log.h"

#include <QDir>
#include <QFileInfo>
#include <QHash>
#include <map>
#include <mutex>

namespace vela {

struct Bundle::Strings {
    std::mutex mutex;
    QString language;
    QHash<QString, QVariantMap> tables;
};

namespace {

struct Registry {
    std::mutex mutex;
    std::map<QString, Bundle> bundles;
};
Registry& registry() {
    static auto& shared = *new Registry; // used until the very end
    return shared;
}

// Finds the application's bundle, which lies at the same place beside the program when built and when installed.
Bundle findApplication() {
    const QString program = pathWithoutLinks(QStringLiteral("/proc/self/exe"));
    const QString path = QDir::cleanPath(QFileInfo(program).path() + QStringLiteral("/../share/velacast"));
    if (auto bundle = Bundle::atPath(path)) return *bundle;
    // Without its resources the program still has to find the user's files and to say what is wrong.
    return Bundle(path, {{QStringLiteral("CFBundleIdentifier"), QStringLiteral("com.nemba.velaCast")},
                         {QStringLiteral("CFBundleName"), QStringLiteral("velaCast")}});
}

} // namespace

const Bundle& Bundle::main() {
    static const Bundle& application = *new Bundle(findApplication());
    static const bool isRegistered = [] {
        add(application);
        const QDir libraries(application.path() + QStringLiteral("/Libraries"));
        for (const QString& name : libraries.entryList(QDir::Dirs | QDir::NoDotAndDotDot))
            if (auto library = atPath(libraries.filePath(name))) add(*library);
        return true;
    }();
    Q_UNUSED(isRegistered);
    return application;
}

const Bundle* Bundle::withIdentifier(const QString& identifier) {
    main();
    std::lock_guard lock(registry().mutex);
    auto found = registry().bundles.find(identifier);
    return found == registry().bundles.end() ? nullptr : &found->second;
}

void Bundle::add(const Bundle& bundle) {
    std::lock_guard lock(registry().mutex);
    registry().bundles.emplace(bundle.identifier(), bundle);
}

std::optional<Bundle> Bundle::atPath(const QString& path) {
    auto information = readDictionaryFile(path + QStringLiteral("/Info.plist"));
    return information ? std::optional(Bundle(path, *information)) : std::nullopt;
}

Bundle::Bundle(QString path, QVariantMap information)
    : path_(std::move(path)), information_(std::move(information)), strings_(std::make_shared<Strings>()) {}

QString Bundle::identifier() const {
    return stringValue(information_.value(QStringLiteral("CFBundleIdentifier"))).value_or(QString());
}

QVariant Bundle::information(const QString& key) const {
    const QVariant localized = strings(QStringLiteral("InfoPlist")).value(key);
    return localized.isValid() ? localized : information_.value(key);
}

QString Bundle::preferredLocalization() const {
    std::lock_guard lock(strings_->mutex);
    if (!strings_->language.isEmpty()) return strings_->language;
    const QString own = stringValue(information_.value(QStringLiteral("CFBundleDevelopmentRegion"))).value_or("en");
    QStringList wanted =
        stringListValue(UserDefaults::standard().value(QStringLiteral("AppleLanguages"))).value_or(QStringList());
    wanted.append(own);
    for (const QString& language : wanted)
        for (const QString& name : {language, language.section('-', 0, 0)})
            if (strings_->language.isEmpty() && QFileInfo::exists(path_ + u'/' + name + QStringLiteral(".lproj")))
                strings_->language = name;
    if (strings_->language.isEmpty()) strings_->language = own;
    return strings_->language;
}

QString Bundle::resource(const QString& name, const QString& type, const QString& folder) const {
    const QString file = type.isEmpty() ? name : name + u'.' + type;
    for (const QString& place : {preferredLocalization() + QStringLiteral(".lproj"), QString()}) {
        const QString path = QDir::cleanPath(path_ + u'/' + place + u'/' + folder + u'/' + file);
        if (QFileInfo::exists(path)) return path;
    }
    return {};
}

QStringList Bundle::resources(const QString& type, const QString& folder) const {
    std::map<QString, QString> byName;
    for (const QString& place : {preferredLocalization() + QStringLiteral(".lproj"), QString()}) {
        const QDir found(QDir::cleanPath(path_ + u'/' + place + u'/' + folder));
        for (const QString& name : found.entryList({QStringLiteral("*.") + type}))
            byName.emplace(name, found.filePath(name));
    }
    QStringList result;
    for (auto& [name, path] : byName) result.append(path);
    return result;
}

QString Bundle::localizedString(const QString& key, const QString& otherwise, const QString& table) const {
    const QVariant text = strings(table.isEmpty() ? QStringLiteral("Localizable") : table).value(key);
    return stringValue(text).value_or(otherwise.isEmpty() ? key : otherwise);
}

QVariantMap Bundle::strings(const QString& table) const {
    {
        std::lock_guard lock(strings_->mutex);
        auto known = strings_->tables.constFind(table);
        if (known != strings_->tables.constEnd()) return *known;
    }
    QVariantMap texts;
    if (const QString path = resource(table, QStringLiteral("json")); !path.isEmpty()) {
        auto data = readFile(path);
        auto read = data ? readJson(*data) : data.error();
        if (read)
            texts = read->toMap();
        else
            velaLog(LogLoading, 1,
                    QStringLiteral("String table %1: %2").arg(path, read.error().localizedDescription()));
    }
    std::lock_guard lock(strings_->mutex);
    return *strings_->tables.insert(table, texts);
}

} // namespace vela
