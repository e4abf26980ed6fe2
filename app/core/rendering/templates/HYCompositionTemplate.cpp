#include "app/core/rendering/templates/HYCompositionTemplate.h"

#include "app/base/shell/help/HYHelpManager.h"
#include "app/base/shell/packages/NMRemoteResourcesController.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/rendering/templates/PatchReplacement.h"
#include "libs/foundation/Strings.h"
#include "platform/data/Files.h"
#include "platform/data/PropertyList.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/object/Try.h"
#include "platform/threads/Log.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Images.h"

#include <QFileInfo>
#include <QUuid>
#include <algorithm>

namespace vela {

HYCompositionTemplate::HYCompositionTemplate() {
    identifier = UUIDString();
    compositionIdentifier = identifier();
}

QIcon HYCompositionTemplate::icon() const {
    return imageNamed(QStringLiteral("QuartzSourceIcon"));
}

QString HYCompositionTemplate::description() const {
    return QStringLiteral("%1 %2 %3 %4").arg(Object::description(), name()).arg(version()).arg(identifier());
}

// ---- Reading

static QUrl helpAddress(const QVariant& value) {
    const QUrl url(HYHelpManager::processOnlineHelpURLString(stringValue(value).value_or(QString())));
    return url.scheme() == u"https" || url.scheme() == u"http" ? url : QUrl();
}

bool HYCompositionTemplate::updateTemplateWithCompositionURL(const QUrl& url) {
    if (!url.isLocalFile()) return false;
    const auto data = readFile(url.toLocalFile());
    if (!data) {
        logMessage(QStringLiteral("Error: Can't read composition file '%1'. %2")
                       .arg(url.toString(), data.error().localizedDescription()));
        return false;
    }
    const auto list = readPropertyList(*data);
    const auto dictionary = list ? mapValue(list->root) : std::nullopt;
    if (!dictionary) {
        logMessage(QStringLiteral("Error: No valid composition data in file '%1'. %2")
                       .arg(url.toString(), list.error().localizedDescription()));
        return false;
    }

    const auto value = [&](const QString& key) { return key.isEmpty() ? QVariant() : dictionary->value(key); };
    const auto storedIdentifier = stringValue(value(templateCompositionIdentifierKey()));
    const QString newIdentifier = storedIdentifier ? *storedIdentifier : stringWithMD5OfData(*data);
    const double newVersion = doubleValue(value(templateVersionKey())).value_or(version());
    const bool isIgnored = newIdentifier == u"com.nemba.marbeck.layer.iphonedemo" && newVersion < 1.5;
    velaLog(LogLoading, 3,
            QStringLiteral("%1 layer template %2 with version %3")
                .arg(isIgnored ? QStringLiteral("Ignoring") : QStringLiteral("Loading"), newIdentifier)
                .arg(newVersion, 0, 'f', 2));
    if (isIgnored) return false;

    {
        std::lock_guard lock(mutex_);
        compositionDictionary_ = compositionOriginalDictionary_ = *dictionary;
    }
    compositionIdentifier = newIdentifier;
    version = newVersion;
    compositionURL = url;
    name = stringValue(value(QStringLiteral("name"))).value_or(QFileInfo(url.toLocalFile()).completeBaseName());
    helpURL = helpAddress(value(HYProtocolPropertyHelpURL));
    isStaticContent = boolValue(value(HYProtocolPropertyStaticContent)).value_or(false);
    return true;
}

CompositionRef HYCompositionTemplate::composition() {
    std::lock_guard lock(mutex_);
    if (composition_ || compositionDictionary_.isEmpty()) return composition_;
    if (needsPatchReplacement()) compositionDictionary_ = replacePatches(compositionOriginalDictionary_);
    composition_ = Composition::fromDictionary(compositionDictionary_);
    return composition_;
}

QVariant HYCompositionTemplate::rootValueForKey(const QString& key) const {
    std::lock_guard lock(mutex_);
    return compositionDictionary_.value(key);
}

QVariant HYCompositionTemplate::defaultValueForInputKey(const QString& inputKey) const {
    return rootValueForKey(QStringLiteral("inputParameters")).toMap().value(inputKey);
}

// ---- Writing

// Under the name or, when that is no file name, is another composition's or can't be written, under one that follows
// from the content.
static Result<QString> writeComposition(const QByteArray& data, const QString& folder, const QString& name) {
    const QString path = folder + '/' + name;
    // Many sticks refuse these signs, and the package may be copied to one.
    const auto isRefused = [](QChar sign) { return QStringView(u":?*\"<>|\\").contains(sign); };
    if (isPlainFileName(name) && std::ranges::none_of(name, isRefused)) {
        const auto existing = readFile(path);
        if (existing && *existing == data) return name;
        if (!existing && !QFileInfo(path).isSymLink() && !QFileInfo::exists(path) && writeFileAtomically(path, data))
            return name;
    }
    const QString ownName = QUuid::createUuidV5(QUuid(), data).toString(QUuid::WithoutBraces) + QStringLiteral(".qtz");
    TRY(writeFileAtomically(folder + '/' + ownName, data));
    return ownName;
}

Result<QVariantMap> HYCompositionTemplate::dictionaryRepresentation(const QString& folder) const {
    QString fileName =
        QStringLiteral("%1.%2.qtz").arg(compositionIdentifier().replace(u'/', u'_')).arg(version(), 2, 'f', 3);
    QVariantMap original;
    {
        std::lock_guard lock(mutex_);
        original = compositionOriginalDictionary_;
    }
    if (!folder.isEmpty() && !original.isEmpty()) {
        TRY(const auto data, writePropertyList(original));
        TRY(fileName, writeComposition(data, folder, fileName));
    }
    return QVariantMap{{QStringLiteral("version"), version()},
                       {QStringLiteral("compositionIdentifier"), compositionIdentifier()},
                       {QStringLiteral("filename"), fileName}};
}

// ---- The maker's packages

Ref<RemoteResourcesJob> HYCompositionTemplate::downloadAndInstall(Block completionHandler) {
    if (!isRemoteResource() || isInstalled() || isDownloading()) return nullptr;
    isDownloading = true;
    const auto finish = [weak = weakOf(this), completionHandler] {
        if (auto self = weak.lock()) self->didDownload(completionHandler);
    };
    auto job = NMRemoteResourcesController::downloadAndInstallPackage(remoteResourceUUID(), finish);
    if (!job) dispatch_async_to_main_if_needed(finish);
    return job;
}

void HYCompositionTemplate::didDownload(const Block& completionHandler) {
    const QUrl url = NMRemoteResourcesController::getLayerPackageDestinationURL(remoteResourceUUID());
    const bool isThere = !url.isEmpty() && updateTemplateWithCompositionURL(url);
    isDownloading = false;
    if (isThere) {
        isInstalled = true;
        NotificationCenter::shared().post(
            HYCompositionTemplateDidUpdateCompositionNotification, this,
            {{HYCompositionTemplateNotificationTemplateKey, toVariant(Ref<Object>(refOf(this)))}});
    } else {
        logMessage(QStringLiteral("Something went wrong while downloading a remote resource."));
    }
    if (completionHandler) completionHandler();
}

void HYCompositionTemplate::uninstallPackage() {
    if (!isRemoteResource() || !isInstalled()) return;
    NMRemoteResourcesController::uninstallPackage(remoteResourceUUID());
    isDownloading = false;
    isInstalled = false;
}

} // namespace vela
