#include "app/remote/HYHTTPContextProvider.h"

#include "app/core/document/HYDocument.h"
#include "app/core/document/HYDocumentController.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/HYVideoLayerSetting.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/layers/sets/HYLayerSet.h"
#include "app/core/layers/sets/HYLayerSetManager.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/rendering/compositions/HYFilter.h"
#include "app/core/show/ShowAttachment.h"
#include "app/core/sources/HYSource.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/core/sources/repository/SourceAddresses.h"

namespace vela {

using Provider = HYHTTPContextProvider;

namespace {

// The numbers that an open show had before it was saved as another one. Scripts and surfaces hold addresses with them,
// so they are answered until the show closes.
class FormerIdentifiers : public ShowAttachment {
public:
    using ShowAttachment::ShowAttachment;

    QStringList all() const {
        std::lock_guard lock(mutex_);
        return all_;
    }

protected:
    void setup() override {
        token_ = show()->observe(this, "uniqueIdentifier", Old | New, [this](const Change& change) {
            if (!Provider::documents().contains(std::static_pointer_cast<HYDocument>(show()))) return;
            std::lock_guard lock(mutex_);
            all_.append(change.oldValue.toString());
        });
    }

private:
    mutable std::mutex mutex_;
    QStringList all_;
    Token token_;
};

const bool added = addShowAttachment<FormerIdentifiers>();

QStringList formerIdentifiersOf(const Show& show) {
    const auto former = show.attachment<FormerIdentifiers>();
    return former ? former->all() : QStringList();
}

} // namespace

template <typename T> static Ref<T> withIdentifier(const QList<Ref<T>>& list, const QString& identifier) {
    for (const Ref<T>& each : list)
        if (each->identifier() == identifier) return each;
    return nullptr;
}

QList<Provider::Document> Provider::documents() {
    return HYDocumentController::sharedDocumentController().documents();
}

Provider::Document Provider::documentWithIdentifier(const QString& identifier) {
    const auto all = documents();
    if (const auto document = withIdentifier(all, identifier)) return document;
    const auto found = std::ranges::find_if(
        all, [&](const Document& each) { return formerIdentifiersOf(*each).contains(identifier); });
    return found != all.end() ? *found : nullptr;
}

QList<Ref<HYVideoLayer>> Provider::layersFromDocument(const Document& document) {
    return document ? document->layers->layers() : QList<Ref<HYVideoLayer>>();
}

Ref<HYVideoLayer> Provider::layerFromDocument(const Document& document, const QString& identifier) {
    return withIdentifier(layersFromDocument(document), identifier);
}

QList<Ref<HYVideoLayerSetting>> Provider::variantsFromLayer(const Ref<HYVideoLayer>& layer) {
    return layer ? layer->settings() : QList<Ref<HYVideoLayerSetting>>();
}

Ref<HYVideoLayerSetting> Provider::variantFromLayer(const Ref<HYVideoLayer>& layer, const QString& identifier) {
    return withIdentifier(variantsFromLayer(layer), identifier);
}

QList<Ref<HYSource>> Provider::sourcesFromDocument(const Document& document) {
    return document && document->sourceRepository ? document->sourceRepository->sources() : QList<Ref<HYSource>>();
}

Ref<HYSource> Provider::sourceFromDocument(const Document& document, const QString& identifier) {
    return document ? std::dynamic_pointer_cast<HYSource>(addressedSourcesOf(document)(identifier)) : nullptr;
}

QList<Ref<HYFilter>> Provider::filtersFromSource(const Ref<HYSource>& source) {
    return source ? source->filters() : QList<Ref<HYFilter>>();
}

Ref<HYFilter> Provider::filterFromSource(const Ref<HYSource>& source, const QString& identifier) {
    return withIdentifier(filtersFromSource(source), identifier);
}

QList<Ref<HYOutputDestination>> Provider::outputDestinationsFromDocument(const Document& document) {
    return document ? document->outputDestinationManager->toArray() : QList<Ref<HYOutputDestination>>();
}

Ref<HYOutputDestination> Provider::outputDestinationFromDocument(const Document& document, const QString& identifier) {
    if (!document || identifier.size() != 36) return nullptr;
    return document->outputDestinationManager->outputDestinationForUUID(identifier);
}

QList<Ref<HYLayerSet>> Provider::layerSetsFromDocument(const Document& document) {
    return document ? document->layerSetManager->layerSets() : QList<Ref<HYLayerSet>>();
}

Ref<HYLayerSet> Provider::layerSetFromDocument(const Document& document, const QString& identifier) {
    return withIdentifier(layerSetsFromDocument(document), identifier);
}

} // namespace vela
