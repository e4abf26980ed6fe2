#pragma once

#include "platform/object/Object.h"

namespace vela {

class HYDocument;
class HYFilter;
class HYLayerSet;
class HYOutputDestination;
class HYSource;
class HYVideoLayer;
class HYVideoLayerSetting;

// Lists the things of the open shows and finds them by their identifiers, alike for every road of remote control. A
// miss is null, and a container that is null holds nothing. Main thread.
class HYHTTPContextProvider : public Object {
public:
    using Document = Ref<HYDocument>;

    static QList<Document> documents();
    static Document documentWithIdentifier(const QString& identifier);
    // The top one first.
    static QList<Ref<HYVideoLayer>> layersFromDocument(const Document& document);
    static Ref<HYVideoLayer> layerFromDocument(const Document& document, const QString& identifier);
    static QList<Ref<HYVideoLayerSetting>> variantsFromLayer(const Ref<HYVideoLayer>& layer);
    static Ref<HYVideoLayerSetting> variantFromLayer(const Ref<HYVideoLayer>& layer, const QString& identifier);
    static QList<Ref<HYSource>> sourcesFromDocument(const Document& document);
    // With or without the show's identifier in front. Also finds those that layer templates bring along.
    static Ref<HYSource> sourceFromDocument(const Document& document, const QString& identifier);
    static QList<Ref<HYFilter>> filtersFromSource(const Ref<HYSource>& source);
    static Ref<HYFilter> filterFromSource(const Ref<HYSource>& source, const QString& identifier);
    static QList<Ref<HYOutputDestination>> outputDestinationsFromDocument(const Document& document);
    // A UUID in either case.
    static Ref<HYOutputDestination> outputDestinationFromDocument(const Document& document, const QString& identifier);
    static QList<Ref<HYLayerSet>> layerSetsFromDocument(const Document& document);
    static Ref<HYLayerSet> layerSetFromDocument(const Document& document, const QString& identifier);
};

} // namespace vela
