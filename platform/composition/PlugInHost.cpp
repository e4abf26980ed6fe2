#include "platform/composition/PlugInHost.h"

#include "platform/composition/PlugIn.h"
#include "platform/data/Files.h"
#include "platform/data/Values.h"
#include "platform/object/Try.h"

#include <QCryptographicHash>
#include <QDir>
#include <dlfcn.h>
#include <mutex>

namespace vela {

struct PlugInHost::State {
    std::mutex mutex;
    std::vector<Bundle> bundles;
};

PlugInHost::PlugInHost() : state_(std::make_unique<State>()) {}

PlugInHost& PlugInHost::shared() {
    static auto& host = *new PlugInHost; // patches may live until the very end
    return host;
}

std::vector<Bundle> PlugInHost::bundles() const {
    std::lock_guard lock(state_->mutex);
    return state_->bundles;
}

std::optional<QStringList> QCPlugInClassNames(const Bundle& bundle) {
    const QVariant classes = bundle.informationDictionary().value(QStringLiteral("QCPlugInClasses"));
    if (const auto name = stringValue(classes)) return QStringList(*name);
    return stringListValue(classes);
}

static Error failure(const QString& bundle, const QString& reason) {
    return Error::describing(CocoaErrorDomain, 3587,
                             QStringLiteral("The plug-in %1 can't be loaded: %2").arg(bundle, reason));
}

// A library that was cut short would crash the process when it is mapped, so its bytes are checked first.
static Result<QString> checkedLibrary(const Bundle& bundle) {
    const QVariantMap& information = bundle.informationDictionary();
    const QString name = stringValue(information.value(QStringLiteral("CFBundleExecutable"))).value_or(QString());
    if (!isPlainFileName(name)) return failure(bundle.path(), QStringLiteral("it names no library"));
    const QString path = QDir(bundle.path()).absoluteFilePath(name);
    TRY(const auto data, readFile(path));
    const QByteArray digest = QCryptographicHash::hash(data, QCryptographicHash::Sha256).toHex();
    if (information.value(QStringLiteral("VelaExecutableDigest")).toString() != QLatin1String(digest))
        return failure(bundle.path(), QStringLiteral("its library is damaged"));
    return path;
}

static Result<const PlugInEntry*> openLibrary(const QString& path) {
    void* library = dlopen(QFile::encodeName(path).constData(), RTLD_NOW | RTLD_LOCAL);
    if (!library) return failure(path, QString::fromLocal8Bit(dlerror()));
    const auto* entry = static_cast<const PlugInEntry*>(dlsym(library, "velaPlugIn"));
    if (entry && entry->version == PlugInEntry::currentVersion) return entry;
    dlclose(library);
    return failure(path, QStringLiteral("it was made for another version"));
}

static PatchInfo describe(const PlugInEntry& entry) {
    const PlugInAttributes attributes = entry.attributes();
    const QString name = QString::fromUtf8(attributes.name), description = QString::fromUtf8(attributes.description);
    QVariantMap values{{PlugInAttributeNameKey, name},
                       {PlugInAttributeDescriptionKey, description},
                       {PlugInAttributeCopyrightKey, QStringLiteral("Copyright Nemba")}};
    if (!attributes.categories.isEmpty()) values.insert(PlugInAttributeCategoriesKey, attributes.categories);
    if (!attributes.examples.isEmpty()) values.insert(PlugInAttributeExamplesKey, attributes.examples);
    return {QString::fromLatin1(entry.className), QStringLiteral("Plug-in"), description, {}, values, attributes.reach};
}

Result<void> PlugInHost::load(const QString& bundlePath) {
    std::lock_guard lock(state_->mutex);
    const QString path = QDir::cleanPath(bundlePath);
    for (const Bundle& loaded : state_->bundles)
        if (loaded.path() == path) return {};

    const auto bundle = Bundle::atPath(path);
    if (!bundle) return failure(path, QStringLiteral("it has no information dictionary"));
    TRY(const auto library, checkedLibrary(*bundle));
    TRY(const auto entry, openLibrary(library));

    const PatchInfo info = describe(*entry);
    if (!QCPlugInClassNames(*bundle).value_or(QStringList()).contains(info.className))
        return failure(path, QStringLiteral("its patch %1 is not announced").arg(info.className));
    if (!PatchRegistry::shared().add(info, [make = entry->make] { return std::unique_ptr<Patch>(make()); }))
        return failure(path, QStringLiteral("there is a patch %1 already").arg(info.className));
    Bundle::add(*bundle);
    state_->bundles.push_back(*bundle);
    return {};
}

} // namespace vela
