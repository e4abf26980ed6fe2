#pragma once

#include <QVariantMap>

namespace vela {

// What was read when a show was opened. Every save begins with it, so that what this version doesn't understand stays.
struct StoredShow {
    // A composition that the show brought along and that could not be read.
    struct Composition {
        QString key; // "layerTemplates", for one
        QVariantMap entry;
        QByteArray file; // empty when it was not there
    };

    QVariantMap propertyList;
    QList<Composition> unreadableCompositions;
};

} // namespace vela
