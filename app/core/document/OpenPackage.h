#pragma once

#include "app/core/document/ShowPackage.h"
#include "platform/data/FileDescriptor.h"

#include <QSet>

namespace vela {

// The package of a show that is open. It is found again when it is renamed or moved, and bears a mark, which tells
// other computers that it is in use. Whoever is the last to close it clears away the media that nobody needs any more.
class OpenPackage {
public:
    // Looks at its disk, as nothing else here does before it returns.
    explicit OpenPackage(const ShowPackage& package);

    // Bears its mark from now on, if there are media; to be called when some may have come.
    void mark() const;
    // Where it lies now; empty when it was deleted.
    QString path() const;
    // Whether it still lies at that place, by which the user knows it.
    bool isAt(const QString& path) const;
    // Where it was moved to since the last call; empty when it was not.
    QString movedTo();

    // The show has closed. Of these media, which it had put there or found there, those go that neither the stored show
    // nor a recovery copy names, once nobody has the package open any more. Nothing goes when another show is stored
    // there now than that with this fingerprint: the one before may come back.
    static void leave(std::shared_ptr<OpenPackage> package, const QSet<QString>& media,
                      const QByteArray& fingerprint = {});
    // For a program that ends: waits a moment until that is done. What is left then goes another time.
    static void finishLeaving();

private:
    QString mediaFolder() const { return mediaFolderInPackage(path()); }
    void clearAway(const QSet<QString>& media, const QByteArray& fingerprint) const;

    const FileDescriptor folder_;
    const QString mark_;           // its name
    QString givenPath_, lastPath_; // the first may lead there by links
};

} // namespace vela
