#pragma once

#include "app/base/uikit/concurrency/HYRecursiveLock.h"
#include "app/core/layers/CuedSources.h"
#include "app/core/layers/LiveSwitches.h"
#include "app/core/sources/repository/HYHasSourceUses.h"
#include "platform/object/ListController.h"

#include <QSet>

namespace vela {

class HYLayerTemplate;
class HYTriggerEvent;
class HYVideoLayer;
class HYVideoLayerSetting;
class Show;

// The layers of a show, topmost first, with their selection and their undo. Changed on the main thread, or by whoever
// reads the show before it is shown; read from any.
//
// Locks, in this order: renderingLock, layersManipulationLock, a layer's settingsManipulationLock, a renderer's own.
class LayerStack : public Object, public HYHasSourceUses {
public:
    using Layer = Ref<HYVideoLayer>;

    explicit LayerStack(const Ref<Show>& show);
    ~LayerStack() override;
    // By which what is dragged or copied out of the show says where it is from. Random and never stored, so no copy of
    // the show has the same.
    const qint64 number;
    // For a show that closes or is read anew: takes all layers off and away, without undo.
    void cleanup();

    const Ref<ListController> layersController = make<ListController>(); // only the stack changes its content
    QList<Layer> layers() const { return arrangement()->layers; }
    Layer layerForIdentifier(const QString& identifier) const;
    Layer selectedLayer() const;
    // The edit variant of the selected layer, which the preview shows. Only the stack writes it, when it changes.
    Property<Ref<Object>> selectedSetting{this, "selectedSetting"};

    // ---- For the engines
    // The program holds it while it composes a frame; what changes under it appears in one and the same frame.
    HYRecursiveLock renderingLock{"renderingLock"};
    // Held while the list is changed or stored, which takes long: not for the program.
    mutable HYRecursiveLock layersManipulationLock{"layersManipulationLock"};
    // All that a frame needs to know of the stack, prepared so that it never looks at a layer that is off.
    struct Arrangement {
        QList<Layer> layers;
        QList<int> onAir;           // indexes of those that are Live or LiveShutdown, ascending
        QSet<QString> sourcesInUse; // identifiers of what any variant has on an input; follows within a turn
    };
    // Immutable, and another one after each change. Never waits. Only a frame takes it under the renderingLock.
    std::shared_ptr<const Arrangement> arrangement() const;
    // The layers that came since the last call, and need their first render.
    QList<Layer> takeLayersToWarmUp();
    // Posts HYLayerStackRenderOnceNotification.
    void renderSettingsOnce(const QList<Ref<HYVideoLayerSetting>>& settings);

    // ---- Changes, all undoable. An index beyond the end appends, a negative one is refused.
    enum NamingStrategy { KeepName = 0, UniqueName = 1, UniqueCopyName = 2 };
    Layer insertLayerTemplate(const Ref<HYLayerTemplate>& layerTemplate, int index);
    bool insertLayer(const Layer& layer, int index, NamingStrategy strategy);
    void insertLayers(const QMap<int, Layer>& layersByIndex);
    // Copies, from their dictionaries: off air, and without the hot keys that something in the show has already.
    // Identifiers that are taken are replaced; what cannot be made is left out. Copies of this show's own layers are
    // heard like their originals.
    enum class Origin { ThisShow, Another };
    QList<Layer> insertDriedLayers(const QMap<int, QVariantMap>& dictionariesByIndex, Origin origin = Origin::ThisShow);
    void removeLayers(const QList<int>& indexes);
    // `newIndex` is the place of a drop, counted before the layer is taken out.
    void rearrangeLayers(int oldIndex, int newIndex);

    // ---- Commands on the selection
    Layer duplicateLayer();
    void toggleLiveStateOfSelectedLayer();
    void selectAllActiveSettings();
    void selectNextSetting();
    void selectPreviousSetting();
    void addSetting();

    // Offers the event to every layer, and a pressed key to the sources that they show; whether one acted on it.
    bool performTriggerEvent(const HYTriggerEvent& event);

    QList<HYSourceUse> uses(const Ref<HYSource>& source) const override;

    // ---- Storing
    // Appends the layers of a stored show, whose sources and templates are there already. A dictionary that gives no
    // layer is kept, and written back at its place. The handler hears of each, with the fraction that is done.
    void loadLayersFromArray(const QVariantList& dictionaries, const std::function<void(double)>& progressHandler = {});
    // Adds what the layers need to the lists under "sources", "fileReferences" and "layerTemplates".
    QVariantList propertyListRepresentationOfLayers(QVariantMap* dependencies = nullptr) const;
    // Whether the stored layer of that identifier is among those that could not be made.
    bool isUnmade(const QString& layerIdentifier) const;

    // ---- For layers and variants
    // The action gets whichever has that identifier when it runs, if there is one. The name is a key of the string
    // table "Layers".
    void registerUndoWithLayer(const HYVideoLayer& layer, std::function<void(HYVideoLayer&)> action,
                               const char* actionName = nullptr, const QString& subject = {});
    void registerUndoWithLayerSetting(const HYVideoLayerSetting& setting,
                                      std::function<void(HYVideoLayerSetting&)> action, const char* actionName);
    void setActionName(const char* actionName);
    void layerDidChangeLiveState();
    void sourceUsesDidChange();
    LiveSwitches liveSwitches{*this};
    CuedSources cuedSources{*this};
    Ref<Show> show() const { return show_.lock(); }

protected:
    void setup() override;

private:
    int indexOf(const QString& identifier) const;
    void registerUndo(std::function<void(LayerStack&)> action, const char* actionName, const QString& subject = {});
    QMap<int, Layer> layersFrom(const QMap<int, QVariantMap>& dictionariesByIndex,
                                Origin origin = Origin::ThisShow) const;
    QList<int> add(const QMap<int, Layer>& layersByIndex);
    // Those that are deleted on air may still call addresses, to end what they began there.
    void takeOut(const QList<Layer>& removed, bool areDeleted);
    void publish(bool withSources);
    void post(const QString& name, const QList<Layer>& layers) const;
    void reportToDiagnostics() const;
    void sourceWasRenamed(const Object* source);
    void tellNumberOfShow() const;
    bool isShown(const HYSource& source) const;

    const Weak<Show> show_;
    QMap<int, QVariant> unmadeLayers_; // by their place in the stored list; under layersManipulationLock
    std::atomic<bool> areSourcesDue_ = false;
    Token tokens_[3];

    std::mutex publishing_;   // one at a time makes the next arrangement
    mutable BriefLock mutex_; // for the rest
    std::shared_ptr<const Arrangement> arrangement_ = std::make_shared<Arrangement>();
    QList<Layer> layersToWarmUp_;
};

// Posted with the show as sender. The user info has the layers concerned, except for a new order.
inline const QString HYDocumentDidAddLayersNotification = QStringLiteral("HYDocumentDidAddLayersNotification");
inline const QString HYDocumentWillRemoveLayersNotification = QStringLiteral("HYDocumentWillRemoveLayersNotification");
inline const QString HYDocumentDidRemoveLayersNotification = QStringLiteral("HYDocumentDidRemoveLayersNotification");
inline const QString HYDocumentDidReorderLayersNotification = QStringLiteral("HYDocumentDidReorderLayersNotification");
inline const QString HYDocumentLayerUserInfoKey = QStringLiteral("HYDocumentLayerUserInfoKey");

// Posted by the stack, on any thread, for variants whose composition may answer something else now: they are new, an
// input has changed, or a source has another name. The user info has the list of them.
inline const QString HYLayerStackRenderOnceNotification = QStringLiteral("HYLayerStackRenderOnceNotification");
inline const QString HYLayerStackSettingsKey = QStringLiteral("settings");

} // namespace vela
