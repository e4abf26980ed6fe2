#include "app/core/layers/LayerStack.h"

#include "app/base/shell/diagnostics/NMDiagnostics.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/audio/mixes/HYAudioMixConfiguration.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/HotKeys.h"
#include "app/core/layers/LayerDictionaries.h"
#include "app/core/layers/OrderedLists.h"
#include "app/core/layers/templates/HYLayerTemplate.h"
#include "app/core/rendering/compositions/InputLabels.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/show/Show.h"
#include "app/core/sources/kinds/HYNoneVideoSource.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/core/undo/DocumentUndo.h"
#include "libs/foundation/Strings.h"
#include "platform/data/Bundle.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Log.h"
#include "platform/threads/MainThread.h"
#include "platform/threads/ThreadChecks.h"
#include "platform/ui/Desktop.h"
#include "platform/ui/Images.h"

#include <QRandomGenerator>

namespace vela {

// Who is muted in a mix stays so in a copy.
static void willCopy(const QString& identifier, const QString& copyIdentifier, const Show& show) {
    if (identifier == copyIdentifier || !show.audioMixer) return;
    for (const uint32_t bus : show.audioMixer->activeMixes())
        if (const auto mix = show.audioMixer->configurationForMix(bus))
            mix->layerWillBeCopied(identifier, copyIdentifier);
}

LayerStack::LayerStack(const Ref<Show>& show)
    : number(qint64(QRandomGenerator::global()->generate64() >> 1)), show_(show) {}

LayerStack::~LayerStack() {
    for (const Layer& layer : layers()) layer->cleanup();
}

void LayerStack::setup() {
    // What a step changes on air changes in one frame.
    if (const auto show = show_.lock())
        show->undo->steps().performStep = [weak = weakOf(this)](const Block& step) {
            const auto stack = isMainThread() ? weak.lock() : nullptr;
            if (!stack) return step();
            const InputsTogether inputs;
            const LiveSwitches::Together oneFrame(*stack);
            step();
        };
    tokens_[0] = layersController->observe(this, "selection.editSetting", [this](const Change&) {
        const Layer layer = selectedLayer();
        const Ref<Object> setting = layer ? layer->editSetting() : nullptr;
        if (setting == selectedSetting()) return;
        selectedSetting = setting;
        cuedSources.follow();
    });
    tokens_[1] = NotificationCenter::shared().observe(
        this, HYSourceNameDidChangeNotification, nullptr,
        [this](Notification& notification) { sourceWasRenamed(notification.sender.get()); });
    if (const auto show = show_.lock())
        tokens_[2] = show->uniqueIdentifier.observe(this, [this](int) { tellNumberOfShow(); });
}

void LayerStack::cleanup() {
    requireMainThread();
    const QList<Layer> all = layers();
    if (!all.isEmpty()) post(HYDocumentWillRemoveLayersNotification, all);
    {
        std::lock_guard lock(layersManipulationLock);
        unmadeLayers_.clear();
        takeOut(all, false);
    }
    if (!all.isEmpty()) post(HYDocumentDidRemoveLayersNotification, all);
}

// ---- Finding

LayerStack::Layer LayerStack::layerForIdentifier(const QString& identifier) const {
    for (const Layer& layer : layers())
        if (layer->identifier() == identifier) return layer;
    return nullptr;
}

LayerStack::Layer LayerStack::selectedLayer() const {
    return layersController->selected<HYVideoLayer>();
}

QList<HYSourceUse> LayerStack::uses(const Ref<HYSource>& source) const {
    QList<HYSourceUse> found;
    for (const Layer& layer : layers())
        for (const auto& setting : layer->settings())
            for (const QString& key : setting->inputKeysUsingSource(source.get()))
                found.append({{layer->name(), setting->name(), groupNameFromInputKey(key),
                               labelStringForInputKey(key, setting->attributes())},
                              imageNamed("GenericLayerIcon"),
                              [setting, key] { setting->setSource(HYNoneVideoSource::sharedNoneSource(), key); },
                              setting == layer->liveSetting()});
    return found;
}

// ---- For the engines

std::shared_ptr<const LayerStack::Arrangement> LayerStack::arrangement() const {
    std::lock_guard lock(mutex_);
    return arrangement_;
}

void LayerStack::publish(bool withSources) {
    std::shared_ptr<const Arrangement> before; // freed outside the locks
    std::lock_guard turn(publishing_);
    auto next = std::make_shared<Arrangement>();
    next->layers = objectsOf<HYVideoLayer>(*layersController);
    if (!withSources) next->sourcesInUse = arrangement()->sourcesInUse;
    for (int index = 0; index < next->layers.size(); ++index) {
        const HYVideoLayer& layer = *next->layers[index];
        if (isOnAir(layer.liveState())) next->onAir.append(index);
        if (!withSources) continue;
        for (const auto& setting : layer.settings())
            for (const auto& source : setting->allSources())
                if (source) next->sourcesInUse.insert(source->identifier());
    }
    cuedSources.follow();
    std::lock_guard lock(mutex_);
    before = std::exchange(arrangement_, std::move(next));
}

void LayerStack::layerDidChangeLiveState() {
    publish(false);
}

void LayerStack::sourceUsesDidChange() {
    if (areSourcesDue_.exchange(true)) return;
    Queue::main().async([weak = weakOf(this)] {
        const auto self = weak.lock();
        if (!self) return;
        self->areSourcesDue_ = false;
        self->publish(true);
    });
}

QList<LayerStack::Layer> LayerStack::takeLayersToWarmUp() {
    std::lock_guard lock(mutex_);
    return std::exchange(layersToWarmUp_, {});
}

void LayerStack::renderSettingsOnce(const QList<Ref<HYVideoLayerSetting>>& settings) {
    if (!settings.isEmpty())
        NotificationCenter::shared().post(HYLayerStackRenderOnceNotification, this,
                                          {{HYLayerStackSettingsKey, toVariant(settings)}});
}

void LayerStack::sourceWasRenamed(const Object* renamed) {
    const auto* source = dynamic_cast<const RenderedSource*>(renamed);
    if (!source) return;
    QList<Ref<HYVideoLayerSetting>> users;
    for (const Layer& layer : layers()) users += layer->layerSettingsUsingSource(*source);
    renderSettingsOnce(users);
}

void LayerStack::tellNumberOfShow() const {
    const QString& key = HYProtocolInputDocumentIdentifier;
    const auto show = show_.lock();
    for (const Layer& layer : layers()) {
        if (!show || !layer->inputKeys().contains(key)) continue;
        layer->setValue(show->identifier(), key); // it may be on air
        for (const auto& setting : layer->settings()) setting->setValue(show->identifier(), key);
    }
}

// ---- Changes

LayerStack::Layer LayerStack::insertLayerTemplate(const Ref<HYLayerTemplate>& layerTemplate, int index) {
    requireMainThread();
    const auto show = show_.lock();
    if (!show || !layerTemplate || !layerTemplate->composition() || index < 0) return nullptr;
    const Layer layer = make<HYVideoLayer>(show, layerTemplate);
    return insertLayer(layer, index, UniqueName) ? layer : nullptr;
}

bool LayerStack::insertLayer(const Layer& layer, int index, NamingStrategy strategy) {
    requireMainThread();
    if (!layer || layer->stack() || index < 0) return false;
    if (strategy != KeepName) {
        QSet<QString> taken;
        for (const Layer& other : layers()) taken.insert(other->name());
        layer->name = uniqueStringByIncrementing(
            layer->name(), [&](const QString& name) { return taken.contains(name); },
            strategy == UniqueCopyName ? "Copy" : QString());
    }
    NMDiagnostics::shared().reportEventWithName("LayerInserted", {{"Layer", layer->name()}});
    insertLayers({{index, layer}});
    return true;
}

void LayerStack::insertLayers(const QMap<int, Layer>& layersByIndex) {
    requireMainThread();
    velaLog(LogUndo, 4, QStringLiteral("%1 insertLayers: %2").arg(description()).arg(layersByIndex.size()));
    if (layersByIndex.isEmpty()) return;
    add(layersByIndex);
    QStringList identifiers;
    for (const Layer& layer : layersByIndex) identifiers.append(layer->identifier());
    registerUndo(
        [identifiers](LayerStack& stack) {
            QList<int> indexes;
            for (const QString& identifier : identifiers) {
                const Layer layer = stack.layerForIdentifier(identifier);
                // What was put on air here went off again with a later step. So it was somebody else.
                if (layer && layer->requestedSetting())
                    stack.show()->undo->tellThatItStays(layer->name());
                else
                    indexes.append(stack.indexOf(identifier));
            }
            stack.removeLayers(indexes);
        },
        "UndoActionInsertLayers");
}

QList<LayerStack::Layer> LayerStack::insertDriedLayers(const QMap<int, QVariantMap>& dictionariesByIndex,
                                                       Origin origin) {
    requireMainThread();
    const auto made = layersFrom(dictionariesByIndex, origin);
    for (const Layer& layer : made) dropHotKeysInUse(*layer, *show());
    insertLayers(made);
    return made.values();
}

QMap<int, LayerStack::Layer> LayerStack::layersFrom(const QMap<int, QVariantMap>& dictionariesByIndex,
                                                    Origin origin) const {
    const auto show = show_.lock();
    if (!show) return {};
    QSet<QString> taken;
    for (const Layer& layer : layers()) {
        taken.insert(layer->identifier());
        for (const auto& setting : layer->settings()) taken.insert(setting->identifier());
    }
    QMap<int, Layer> made;
    int failed = 0; // those below move up
    for (auto entry = dictionariesByIndex.begin(); entry != dictionariesByIndex.end(); ++entry) {
        // Its namesake here may have been deleted, and come back with what the mixes know of it.
        if (origin == Origin::Another) taken.insert(entry->value("identifier").toString());
        QVariantMap dried = replaceUUIDsInLayerDictionary(*entry, &taken);
        dried.remove("liveSetting"); // nobody has asked for it on air
        if (origin == Origin::ThisShow)
            willCopy(entry->value("identifier").toString(), dried["identifier"].toString(), *show);
        if (const Layer layer = HYVideoLayer::withDictionaryRepresentation(show, dried))
            made.insert(entry.key() - failed, layer);
        else
            ++failed;
    }
    return made;
}

QList<int> LayerStack::add(const QMap<int, Layer>& layersByIndex) {
    const QList<Layer> added = layersByIndex.values();
    QList<Ref<HYVideoLayerSetting>> settings;
    QList<int> indexes;
    {
        std::lock_guard lock(layersManipulationLock);
        QSet<QString> taken;
        for (const Layer& layer : layers()) taken.insert(layer->identifier());
        for (const Layer& layer : added) {
            if (taken.contains(layer->identifier())) layer->identifier = UUIDString();
            taken.insert(layer->identifier());
            layer->setStack(refOf(this));
            settings += layer->settings();
        }
        {
            std::lock_guard brief(mutex_);
            layersToWarmUp_ += added;
        }
        indexes = insertAt(*layersController, layersByIndex);
        publish(true);
    }
    post(HYDocumentDidAddLayersNotification, added);
    renderSettingsOnce(settings);
    reportToDiagnostics();
    return indexes;
}

void LayerStack::removeLayers(const QList<int>& indexes) {
    requireMainThread();
    velaLog(LogUndo, 4, QStringLiteral("%1 removeLayers: %2").arg(description()).arg(indexes.size()));
    const QMap<int, Layer> removed = entriesAt(layers(), indexes);
    if (removed.isEmpty()) return;
    post(HYDocumentWillRemoveLayersNotification, removed.values());
    QMap<int, QVariantMap> dried;
    for (auto entry = removed.begin(); entry != removed.end(); ++entry) {
        (*entry)->layerWillBeRemoved();
        dried.insert(entry.key(), (*entry)->dictionaryRepresentation());
    }
    takeOut(removed.values(), true);
    post(HYDocumentDidRemoveLayersNotification, removed.values());
    registerUndo([dried](LayerStack& stack) { stack.insertLayers(stack.layersFrom(dried)); }, "UndoActionRemoveLayers");
    reportToDiagnostics();
}

void LayerStack::takeOut(const QList<Layer>& removed, bool areDeleted) {
    std::lock_guard lock(layersManipulationLock);
    layersController->removeObjects({removed.begin(), removed.end()});
    publish(true);
    {
        std::lock_guard brief(mutex_);
        layersToWarmUp_.removeIf([&](const Layer& layer) { return removed.contains(layer); });
    }
    for (const Layer& layer : removed)
        if (areDeleted)
            layer->performWithCalls([&] { layer->cleanup(); });
        else
            layer->cleanup();
}

void LayerStack::rearrangeLayers(int oldIndex, int newIndex) {
    requireMainThread();
    velaLog(LogUndo, 3, QStringLiteral("%1 rearrangeLayers: %2 to %3").arg(description()).arg(oldIndex).arg(newIndex));
    std::unique_lock lock(layersManipulationLock);
    const auto back = moveToDropPlace(*layersController, oldIndex, newIndex);
    if (!back) return;
    publish(false);
    lock.unlock();
    NotificationCenter::shared().post(HYDocumentDidReorderLayersNotification, show_.lock().get());
    registerUndo(
        [identifier = layers()[back->first]->identifier(), place = back->second](LayerStack& stack) {
            stack.rearrangeLayers(stack.indexOf(identifier), std::min(place, int(stack.layers().size())));
        },
        "UndoActionRearrangeLayers");
}

void LayerStack::post(const QString& name, const QList<Layer>& layers) const {
    NotificationCenter::shared().post(name, show_.lock().get(), {{HYDocumentLayerUserInfoKey, toVariant(layers)}});
}

// What the layers are, not what they show: values may be passwords, and a show may have thousands of them.
void LayerStack::reportToDiagnostics() const {
    QVariantList summary;
    for (const Layer& layer : layers())
        summary.append(QVariantMap{{"name", layer->name()},
                                   {"layerTemplateIdentifier", layer->compositionIdentifier()},
                                   {"layerTemplateVersion", layer->compositionTemplate()->version()}});
    NMDiagnostics::setCustomValue(summary, HYDiagnosticsKeyLayers);
}

// ---- Commands

LayerStack::Layer LayerStack::duplicateLayer() {
    requireMainThread();
    const Layer original = selectedLayer(), copy = original ? original->layerWithDuplicatedSettings() : nullptr;
    if (const auto show = show_.lock(); show && copy) {
        willCopy(original->identifier, copy->identifier, *show);
        dropHotKeysInUse(*copy, *show);
    }
    return insertLayer(copy, int(layers().indexOf(original)), UniqueCopyName) ? copy : nullptr;
}

void LayerStack::toggleLiveStateOfSelectedLayer() {
    requireMainThread();
    const Layer layer = selectedLayer();
    if (const auto edited = layer ? layer->editSetting() : nullptr) edited->toggleActiveState();
}

void LayerStack::selectAllActiveSettings() {
    requireMainThread();
    for (const Layer& layer : layers())
        if (const auto live = layer->liveSetting()) layer->settingsController->setSelectedObjects({live});
}

void LayerStack::selectNextSetting() {
    requireMainThread();
    if (const Layer layer = selectedLayer()) layer->settingsController->selectNext();
}

void LayerStack::selectPreviousSetting() {
    requireMainThread();
    if (const Layer layer = selectedLayer()) layer->settingsController->selectPrevious();
}

void LayerStack::addSetting() {
    requireMainThread();
    const Layer layer = selectedLayer();
    if (!layer || !layer->canAddSetting()) return beep();
    layer->addSetting();
}

// On air or, by a layer that is off, in its edit variant.
bool LayerStack::isShown(const HYSource& source) const {
    return std::ranges::any_of(layers(), [&](const Layer& layer) {
        const auto live = layer->liveSetting(), shown = live ? live : layer->editSetting();
        return shown && shown->usesSource(source);
    });
}

bool LayerStack::performTriggerEvent(const HYTriggerEvent& event) {
    bool isHandled = false;
    for (const Layer& layer : layers()) isHandled |= layer->performTriggerEvent(event);
    const auto show = show_.lock();
    if (!event.representedEvent() || !show || !show->sourceRepository) return isHandled;
    for (const auto& source : show->sourceRepository->sources())
        if (isShown(*source)) isHandled |= source->handleKeyEquivalent(*event.representedEvent());
    return isHandled;
}

// ---- Storing

void LayerStack::loadLayersFromArray(const QVariantList& dictionaries,
                                     const std::function<void(double)>& progressHandler) {
    requireMainThread();
    const auto show = show_.lock();
    const int first = int(layers().size());
    QMap<int, Layer> made;
    for (int index = 0; index < dictionaries.size(); ++index) {
        const QVariantMap dictionary = dictionaries[index].toMap();
        const QString identifier = dictionary["identifier"].toString();
        velaLog(LogLoading, 3, QStringLiteral("Layer ID: %1").arg(identifier));
        if (const Layer layer = HYVideoLayer::withDictionaryRepresentation(show, dictionary)) {
            made.insert(first + index, layer);
        } else {
            velaLog(LogLoading, 2,
                    QStringLiteral("layer with representation did not get instantiated: %1").arg(identifier));
            std::lock_guard lock(layersManipulationLock);
            unmadeLayers_.insert(first + index, dictionaries[index]);
        }
        if (progressHandler) progressHandler(double(index + 1) / double(dictionaries.size()));
    }
    if (!made.isEmpty()) layersController->setSelectionIndex(add(made).last());
}

QVariantList LayerStack::propertyListRepresentationOfLayers(QVariantMap* dependencies) const {
    std::lock_guard lock(layersManipulationLock);
    QVariantList stored;
    LayerDependencies needed;
    for (const Layer& layer : layers()) {
        stored.append(layer->dictionaryRepresentation());
        needed.layerTemplates.insert(layer->layerTemplate()->identifier());
    }
    stored = withUnmade(stored, unmadeLayers_);
    if (!dependencies) return stored;
    for (const QVariant& layer : std::as_const(stored))
        for (const QVariant& setting : layer.toMap().value("layerSettings").toList())
            needed.addThoseOfSetting(setting.toMap());
    needed.addTo(*dependencies);
    return stored;
}

bool LayerStack::isUnmade(const QString& layerIdentifier) const {
    std::lock_guard lock(layersManipulationLock);
    return std::ranges::any_of(
        unmadeLayers_, [&](const QVariant& layer) { return layer.toMap().value("identifier") == layerIdentifier; });
}

// ---- Undo

// Layers that came or went from elsewhere since may have moved the others.
int LayerStack::indexOf(const QString& identifier) const {
    return int(layers().indexOf(layerForIdentifier(identifier)));
}

void LayerStack::registerUndo(std::function<void(LayerStack&)> action, const char* actionName, const QString& subject) {
    const auto show = show_.lock();
    const auto manager = show ? show->undoManager() : nullptr;
    if (!manager) return;
    manager->registerUndo(refOf(this), std::move(action), subject);
    if (actionName) setActionName(actionName);
}

void LayerStack::registerUndoWithLayer(const HYVideoLayer& layer, std::function<void(HYVideoLayer&)> action,
                                       const char* actionName, const QString& subject) {
    if (layer.stack().get() != this) return;
    registerUndo(
        [identifier = layer.identifier(), action = std::move(action)](LayerStack& stack) {
            if (const Layer found = stack.layerForIdentifier(identifier)) action(*found);
        },
        actionName, layer.identifier() + '/' + QString(actionName) + subject);
}

void LayerStack::registerUndoWithLayerSetting(const HYVideoLayerSetting& setting,
                                              std::function<void(HYVideoLayerSetting&)> action,
                                              const char* actionName) {
    const Layer layer = setting.layer();
    if (!layer || layer->settingWithIdentifier(setting.identifier()).get() != &setting) return;
    registerUndoWithLayer(
        *layer,
        [identifier = setting.identifier(), action = std::move(action)](HYVideoLayer& owner) {
            if (const auto found = owner.settingWithIdentifier(identifier)) action(*found);
        },
        actionName, setting.identifier());
}

// A step that is undone or redone keeps its name.
void LayerStack::setActionName(const char* actionName) {
    const auto show = show_.lock();
    const auto manager = show ? show->undoManager() : nullptr;
    if (manager && !manager->isUndoing() && !manager->isRedoing())
        manager->setActionName(Bundle::main().localizedString(actionName, {}, "Layers"));
}

} // namespace vela
