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
#include "app/core/show/ShowNumbers.h"
#include "app/core/sources/HYSource.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/core/sources/repository/SourceAddresses.h"

namespace vela {

using Provider = HYHTTPContextProvider;

template <typename T> static Ref<T> withIdentifier(const QList<Ref<T>>& list, const QString& identifier) {
    for (const Ref<T>& each : list)
        if (each->identifier() == identifier) return each;
    return nullptr;
}

QList<Provider::Document> Provider::documents() {
    return HYDocumentController::sharedDocumentController().documents();
}

Provider::Document Provider::documentWithIdentifier(const QString& identifier) {
    return std::dynamic_pointer_cast<HYDocument>(ShowNumbers::showFor(identifier));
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
