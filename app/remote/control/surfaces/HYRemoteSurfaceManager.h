#pragma once

#include "app/core/show/ShowAttachment.h"
#include "app/remote/control/surfaces/HYRemoteSurface.h"

namespace vela {

struct Notification;

// The surfaces that the web remote keeps in a show's data store. Each stays the same object while it is edited. Main
// thread.
class HYRemoteSurfaceManager : public ShowAttachment {
public:
    using ShowAttachment::ShowAttachment;

    // The oldest first.
    QList<Ref<HYRemoteSurface>> remoteSurfaces();
    // The show's page in the web remote, on loopback; empty while remote control is off.
    QUrl baseURL() const;

protected:
    void setup() override;

private:
    void dataStoreDidChange(const Notification& change);
    std::optional<QVariantMap> dataStoreEntry(const QString& identifier) const;
    QStringList remoteSurfaceIdentifiers() const;
    Ref<HYRemoteSurface> remoteSurface(const QString& identifier);

    QHash<QString, Ref<HYRemoteSurface>> surfaces_;
    Token token_;
};

// Posted with the show as sender, and the surface under the key.
inline const QString HYDocumentDidAddRemoteSurface = QStringLiteral("HYDocumentDidAddRemoteSurface");
inline const QString HYDocumentDidModifyRemoteSurface = QStringLiteral("HYDocumentDidModifyRemoteSurface");
inline const QString HYDocumentDidRemoveRemoteSurface = QStringLiteral("HYDocumentDidRemoveRemoteSurface");
inline const QString HYDocumentRemoteSurfaceKey = QStringLiteral("HYDocumentRemoteSurfaceKey");

} // namespace vela
