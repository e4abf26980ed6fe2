#include "app/core/document/DraggedSources.h"

#include "app/core/document/HYDocumentController.h"
#include "app/core/layers/LayerPasteboard.h"
#include "app/core/sources/repository/DocumentSources.h"
#include "app/core/sources/repository/HYSourceRepository.h"

namespace vela {

static Ref<Show> originOf(const QVariantMap& dragged, const Ref<Show>& show) {
    if (isFromDocument(dragged, *show)) return show;
    for (const auto& other : HYDocumentController::sharedDocumentController().documents())
        if (isFromDocument(dragged, *other)) return other;
    return nullptr;
}

DraggedSources::DraggedSources(const Ref<Show>& show, const QList<DragItem>& items) : show_(show) {
    for (const DragItem& item : items) {
        const QVariantMap dragged = item.value(HYSourcePasteboardType).toMap();
        const QString identifier = dragged.value("identifier").toString();
        const auto origin = dragged.isEmpty() ? nullptr : originOf(dragged, show);
        auto source = origin ? origin->sourceRepository->sourceForIdentifier(identifier) : nullptr;
        if (!source) continue;
        const auto namesake = show->sourceRepository->sourceForIdentifier(identifier);
        if (namesake && source->isApplicationProvided()) source = namesake; // all shows have it
        sources_.append(source);
        if (source != namesake) foreign_.append(dragged);
    }
}

QList<Ref<HYSource>> DraggedSources::take() const {
    const auto show = show_.lock();
    if (!show) return {};
    auto taken = DocumentSources(*show).addSourcesFromPropertyList(foreign_).sources;
    for (const auto& source : sources_) // remote control may have deleted one since the drag began
        if (show->sourceRepository->sourceForIdentifier(source->identifier()) == source) taken.append(source);
    return taken;
}

} // namespace vela
