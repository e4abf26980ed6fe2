#pragma once

#include "platform/object/Property.h"

namespace vela {

// What a recording or stream says about itself.
class NMMOMetadata : public Object {
public:
    Property<QString> title{this, "title"};
    Property<QString> artist{this, "artist"};
    Property<QString> album{this, "album"};
    Property<QString> comments{this, "comments"};
    Property<QString> author{this, "author"};
    Property<QString> creator{this, "creator"};
    Property<QString> language{this, "language"};
    Property<QString> make{this, "make"};
    Property<QString> model{this, "model"};
    Property<QString> software{this, "software"};
    Property<QString> text{this, "text"};
    Property<QString> type{this, "type"};

    // The texts that are not empty, by name.
    QVariantMap texts() const;

private:
    static const QList<Property<QString> NMMOMetadata::*>& all();
};

} // namespace vela
