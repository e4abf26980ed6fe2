#pragma once

#include "app/core/document/ShowPackage.h"

#include <QDateTime>
#include <QUrl>

namespace vela {

// A show as it was last, kept among the user's data while it has changes that are not saved. Its media stay in their
// working folder, which belongs to the copy. From any thread.
struct RecoveryCopy {
    QString folder;         // its own
    ShowPackage package;    // in that folder; without media
    QUrl document;          // where the show was stored; empty for one that never was
    QByteArray fingerprint; // of what was stored there
    QVariantMap media;      // the paths of the show's copies, or of what was to be copied, by their names in a package
    QDateTime changed;
    bool isReadable = true; // else all but the folder is unknown

    QString name() const; // of the show

    // Finds the copies that programs have left behind when they ended without a question.
    static QList<RecoveryCopy> left();
    // Reads the copy in a folder. Nothing when there is none, or it can't be read.
    static std::optional<RecoveryCopy> in(const QString& folder);
    // Makes an empty folder for another copy.
    static Result<QString> makeFolder();

    // What is written as the copy of a show for which `document` and `fingerprint` are set: with these, and without
    // media.
    ShowContents withNote(ShowContents contents) const;
    // Removes the copy with the media that only it needs.
    void remove() const;
    // What a show that was read from a copy goes on with.
    static QVariantMap withoutNote(QVariantMap document);
};

} // namespace vela
