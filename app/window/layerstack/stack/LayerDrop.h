#pragma once

#include "platform/object/Object.h"
#include "platform/ui/DragAndDrop.h"

#include <QUrl>

namespace vela {

class HYSource;
class HYSourceTemplate;
class HYVideoLayer;
class Show;

// What is dragged over the stack or pasted into it, read once, and what it does to the show there. Main thread.
class LayerDrop {
public:
    LayerDrop(const Ref<Show>& show, const QList<DragItem>& items);

    // ---- Between the rows: layers, templates and sources give new layers. The template of a source makes one first.
    // None for all else, files too.
    DragOperation operationBetweenRows() const;
    // A layer that is dragged within its show moves; the index is counted before it is taken out.
    bool insertAtIndex(int index) const;
    // A copy of the layer, also of one of this show. Beyond the end appends.
    bool pasteAtIndex(int index) const;
    bool hasLayer() const { return layer_.contains(QStringLiteral("DehydratedLayer")); }

    // ---- On a row: a source or a file goes into an input of the layer's edit variant.
    bool isForInputs() const { return !sources_.isEmpty() || sourceTemplate_ || hasFiles_; }
    bool isOfFiles() const { return hasFiles_; }
    // The inputs that take what is dragged, in the order in which they are offered.
    QStringList inputKeysOf(const HYVideoLayer& layer) const;
    DragOperation operationOnInput(DragOperations allowed) const;
    bool putIntoInput(HYVideoLayer& layer, const QString& inputKey, DragOperations allowed) const;

private:
    bool moveLayer(Show& show, int index) const;
    QList<Ref<HYSource>> takeSources(Show& show) const;

    Weak<Show> show_;
    QVariantMap layer_;
    QString templateIdentifier_;
    Ref<HYSourceTemplate> sourceTemplate_;
    QList<Ref<HYSource>> sources_;
    QVariantList foreignSources_; // those of another show, which are copied when they are dropped
    QList<QUrl> files_;           // those that some kind of source takes
    bool hasFiles_ = false;
};

// The labels without the words that all of them begin or end with: "A" and "B" for "Source A" and "Source B".
QStringList dropTargetTitles(const QStringList& labels);

} // namespace vela
