#pragma once

#include "platform/object/Object.h"
#include "platform/ui/DragAndDrop.h"

namespace vela {

class HYSource;
class Show;

// The sources in a drag above a show, from that one or from another that is open. Main thread.
class DraggedSources {
public:
    DraggedSources(const Ref<Show>& show, const QList<DragItem>& items);

    // The very ones that are dragged.
    const QList<Ref<HYSource>>& sources() const { return sources_; }
    // What stands for them in the show, into which those of another one are copied.
    QList<Ref<HYSource>> take() const;

private:
    Weak<Show> show_;
    QList<Ref<HYSource>> sources_;
    QVariantList foreign_;
};

} // namespace vela
