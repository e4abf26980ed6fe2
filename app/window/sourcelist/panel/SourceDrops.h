#pragma once

#include "app/core/sources/groups/HYSourceGroup.h"
#include "platform/ui/OutlineView.h"

namespace vela {

class HYSourceTemplate;
class Show;

// What can be dragged out of the sources panel, and what a drop on it does: sources, groups, templates, files and web
// addresses. It keeps nothing of a drag; made where it is needed.
class SourceDrops {
public:
    SourceDrops(Ref<Show> show, const OutlineView& outline) : show_(std::move(show)), outline_(outline) {}

    static QList<DragItem> dragItemsFor(const QList<Ref<Object>>& items);
    // Sources end up at a position in a group, groups at one among the groups.
    DragOperation validateDrop(const DragInfo& info, DropPlace& place) const;
    // At the place that the validation has left.
    bool acceptDrop(const DragInfo& info, const DropPlace& place) const;

    // Keeps them together and in this order, above what stood at the position. Without a group they get a new one at
    // the top. False, and nothing has changed, when one of them is in no group.
    bool moveSources(const QStringList& identifiers, std::optional<HYSourceGroup> target, qsizetype position) const;

private:
    QList<HYSourceGroup> groups() const;
    qsizetype indexOfGroup(const Ref<Object>& item) const; // of a head or a source; -1 without one
    std::optional<HYSourceGroup> groupAt(const DropPlace& place) const;
    bool isFromOtherOutline(const DragInfo& info) const;
    bool validateSourceDrop(DropPlace& place) const;
    void validateGroupDrop(DropPlace& place) const;

    bool acceptNewSources(const QList<Ref<HYSource>>& sources, const DropPlace& place) const;
    bool acceptSourceTemplateDrop(const QMimeData& data, const DropPlace& place) const;
    bool acceptSourceReorderDrop(const QMimeData& data, const DropPlace& place) const;
    bool acceptSourceCopyDrop(const QMimeData& data, const DropPlace& place) const;
    bool acceptGroupDrop(const QMimeData& data, int index) const;
    bool acceptURLDrop(const QMimeData& data, const DropPlace& place) const;
    bool acceptFileDrop(const DragInfo& info, const DropPlace& place) const;

    const Ref<Show> show_;
    const OutlineView& outline_;
};

} // namespace vela
