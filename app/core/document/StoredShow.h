#pragma once

#include "app/base/files/PackageMedia.h"
#include "platform/frames/PixelBuffer.h"

#include <QVariantMap>

namespace vela {

// What was read when a show was opened. Every save begins with it, so that what this version doesn't understand stays.
struct StoredShow {
    // A composition that the show brought along and that could not be read.
    struct Composition {
        QString key; // "layerTemplates", for one
        QVariantMap entry;
        QByteArray file;
    };

    QVariantMap propertyList;
    QList<Composition> unreadableCompositions;
};

// All that a save has gathered of a show. None of it changes any more, so any thread may write it.
struct ShowContents {
    QVariantMap propertyList; // lacks the entries of the compositions
    QVariantMap dependencies; // names the compositions, for their repositories
    QList<StoredShow::Composition> unreadableCompositions;
    QList<PackageMedium> media;
    QString formerPackage; // in which the show was stored before; empty without one
    PixelBufferRef latestFrame;
};

} // namespace vela
