#pragma once

#include "platform/composition/Composition.h"
#include "platform/object/Property.h"
#include "platform/threads/Queue.h"

#include <QIcon>
#include <QUrl>

namespace vela {

class RemoteResourcesJob;

// A composition that the system knows: its file, who it is for documents, and how lists show it. Renderers take the
// composition and its default values from here. Safe from any thread.
class HYCompositionTemplate : public Object {
public:
    // Null, with a line on standard error, when the file holds no composition of that kind. A template without a file,
    // as lists have them between the others, comes from `make`.
    template <typename T> static Ref<T> withCompositionURL(const QUrl& url) {
        auto compositionTemplate = make<T>();
        return compositionTemplate->updateTemplateWithCompositionURL(url) ? compositionTemplate : nullptr;
    }

    HYCompositionTemplate();

    Property<QString> name{this, "name"};
    Property<QString> originalName{this, "originalName"}; // before a list shortened it
    // Of this object, for as long as the process runs.
    Property<QString> identifier{this, "identifier"};
    // Of the composition, in all its versions and in documents.
    Property<QString> compositionIdentifier{this, "compositionIdentifier"};
    Property<double> version{this, "version", 1.0}; // the integer part counts incompatible ones
    Property<double> protocolVersion{this, "protocolVersion", 1.0};
    Property<bool> isStaticContent{this, "isStaticContent"}; // the picture changes only with the inputs
    Property<QUrl> compositionURL{this, "compositionURL"};
    Property<QUrl> helpURL{this, "helpURL"}; // http or https, or empty
    Property<QString> sortKeyTableViewSorting{this, "sortKeyTableViewSorting", QStringLiteral("tableViewSorting_A")};
    Property<bool> isFavorited{this, "isFavorited"};
    std::atomic<bool> isFromDocument = false; // a show has brought it along: neither shipped nor installed

    // Of the maker's packages, which may or may not be installed.
    Property<bool> isRemoteResource{this, "isRemoteResource"};
    Property<bool> isInstalled{this, "isInstalled"};
    Property<bool> isDownloading{this, "isDownloading"};
    Property<QString> remoteResourceUUID{this, "remoteResourceUUID"};
    virtual QIcon icon() const; // on the main thread

    // Made when it is first asked for; null when the file is none.
    CompositionRef composition();
    QVariant rootValueForKey(const QString& key) const;
    QVariant defaultValueForInputKey(const QString& inputKey) const;

    // Writes the composition as it was read into the folder, if one is given, and answers what a document stores to
    // find it again: "compositionIdentifier", "version" and "filename".
    Result<QVariantMap> dictionaryRepresentation(const QString& targetLocation = {}) const;

    // Of a remote template that is not installed. The handler is called once, on the main thread, also after a failure.
    // The job tells how far it is; null when there is nothing to download.
    Ref<RemoteResourcesJob> downloadAndInstall(Block completionHandler = {});
    void uninstallPackage();

    QString description() const override;

    // Reads the file. False when it is not accepted; overrides call this first.
    virtual bool updateTemplateWithCompositionURL(const QUrl& url);

protected:
    // The root keys of identifier and version; empty for none.
    virtual QString templateCompositionIdentifierKey() const { return {}; }
    virtual QString templateVersionKey() const { return {}; }

private:
    void didDownload(const Block& completionHandler);

    mutable std::mutex mutex_; // for the rest
    QVariantMap compositionDictionary_, compositionOriginalDictionary_;
    CompositionRef composition_;
};

// Posted by a template whose composition came or was exchanged. The user info has it under "LayerTemplate".
inline const QString HYCompositionTemplateDidUpdateCompositionNotification =
    QStringLiteral("HYCompositionTemplateDidUpdateCompositionNotification");
inline const QString HYCompositionTemplateNotificationTemplateKey = QStringLiteral("LayerTemplate");

} // namespace vela
