#pragma once

#include "platform/object/Value.h"

#include <QIcon>
#include <QStringList>
#include <functional>

namespace vela {

class HYSource;

// One place of a show that uses a source.
struct HYSourceUse {
    QStringList segments; // the owner's name, then the way within it
    QIcon icon;           // may be null
    // Lets go of the source, which usually leaves the None source in its place.
    std::function<void()> unuse;
    bool isOnAir = false;

    // "Owner (Variant → Input)"
    QString title() const;
};

// Whoever can tell where it uses a source: layers and outputs. Asked on the main thread.
class HYHasSourceUses {
public:
    virtual ~HYHasSourceUses() = default;
    virtual QList<HYSourceUse> uses(const Ref<HYSource>& source) const = 0;
};

} // namespace vela
