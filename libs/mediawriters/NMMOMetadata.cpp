#include "libs/mediawriters/NMMOMetadata.h"

namespace vela {

const QList<Property<QString> NMMOMetadata::*>& NMMOMetadata::all() {
    using M = NMMOMetadata;
    static const QList<Property<QString> M::*> list{&M::title,  &M::artist,   &M::album,    &M::comments,
                                                    &M::author, &M::creator,  &M::language, &M::make,
                                                    &M::model,  &M::software, &M::text,     &M::type};
    return list;
}

QVariantMap NMMOMetadata::texts() const {
    QVariantMap result;
    for (auto text : all()) {
        if (const QString value = (this->*text)(); !value.isEmpty()) result[(this->*text).name()] = value;
    }
    return result;
}

} // namespace vela
