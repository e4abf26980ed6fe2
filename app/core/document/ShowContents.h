#pragma once

#include "app/base/files/PackageMedia.h"
#include "app/core/document/StoredShow.h"
#include "platform/frames/PixelBuffer.h"

namespace vela {

// All that a save has gathered of a show. None of it changes any more, so any thread may write it.
struct ShowContents {
    QVariantMap propertyList; // lacks the entries of the compositions
    QVariantMap dependencies; // names the compositions, for their repositories
    QList<StoredShow::Composition> unreadableCompositions;
    QList<PackageMedium> media;
    QString formerPackage;   // in which the show was stored before; empty without one
    QByteArray replacedShow; // the fingerprint of the only one whose place it may take; empty for any
    PixelBufferRef latestFrame;
    QStringList lostMedia; // the names of those that could not be stored; known once it is written
};

} // namespace vela
