#include "app/core/engines/ProgramComposer.h"

#include "app/core/engines/FrameInputs.h"
#include "app/core/engines/HYPreviewRenderingEngine.h"
#include "app/core/engines/HYProgramRenderingEngine.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/HYVideoLayerSetting.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/show/HYShowController.h"
#include "app/core/show/HYShowSettings.h"
#include "app/core/show/Show.h"
#include "app/core/sources/HYSource.h"
#include "app/core/sources/kinds/PictureWork.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "platform/composition/StoredPictures.h"
#include "platform/graphics/Sampler.h"
#include "platform/threads/Guard.h"
#include "platform/threads/HostClock.h"

#include <QScopeGuard>

namespace vela {

using namespace std::chrono_literals;

// What is gathered on the way up through the layers.
struct ProgramComposer::Frame {
    Show& show;
    Canvas& canvas;
    double time, frameDuration;
    RenderArguments arguments;
    QVariantList events;
    bool isClicked = false;                // a picture of the multiview
    QHash<QString, QVariant> sharedValues; // by name
    CursorName cursor;
    std::vector<std::pair<Layer, uint64_t>> rendered; // with the nanoseconds that each took, without its drawing
    Layer previewedLayerOnAir;                        // if it reads the picture below,
    Image pictureBelowPreviewed;                      // which is this
};

namespace {

bool readsPictureBelow(const HYVideoLayer& layer) {
    return layer.inputKeys().contains(HYProtocolInputCompositedLayersImage);
}

bool showsPictureBelow(const HYVideoLayer& layer) {
    return readsPictureBelow(layer) && outputFlag(layer, HYProtocolOutputUseCompositedLayersImage).value_or(true);
}

std::pair<std::future<std::vector<PixelBufferRef>>, std::shared_ptr<PictureWork>>
decodeElsewhere(const QList<QByteArray>& files) {
    if (files.isEmpty()) return {};
    const auto pictures = std::make_shared<std::promise<std::vector<PixelBufferRef>>>();
    auto coming = pictures->get_future();
    static const Queue decoding(QStringLiteral("Pictures of layers"), Queue::Serial, Queue::Quality::UserInitiated);
    auto work = PictureWork::begin(decoding, [files, pictures] {
        constexpr int mostHalvings = 12;
        std::vector<PixelBufferRef> decoded;
        // A large picture is drawn from smaller ones, which are made when they are first needed and then kept.
        for (const QByteArray& file : files)
            reduced(decoded.emplace_back(decodedPicture(file)), mostHalvings, mostHalvings);
        pictures->set_value(std::move(decoded));
    });
    return {std::move(coming), std::move(work)};
}

void feedSharedValues(HYVideoLayer& layer, const QHash<QString, QVariant>& sharedValues) {
    if (layer.ports().sharedInputKeys.isEmpty()) return;
    QVariantMap given;
    for (const QString& key : layer.ports().sharedInputKeys) {
        const QVariant value = sharedValues.value(key.mid(HYProtocolInputSharedPrefix.size()));
        given.insert(key, value);
        layer.feedValue(value, key);
    }
    layer.sharedValuesFromLayersBelow = given;
}

// A composition may hold its wish for many frames. It starts no show that runs, and cuts no countdown or post-roll.
void startShowUnlessStarted(Show& show) {
    if (show.showController->showState() == HYLiveState::Off) show.startShow();
}

void stopShowUnlessStopped(Show& show) {
    const HYLiveState state = show.showController->showState();
    if (state != HYLiveState::Off && state != HYLiveState::LiveShutdown) show.stopShow();
}

} // namespace

void ProgramComposer::ShowRequest::send(Show& show, void (*action)(Show&)) {
    if (isPending_->exchange(true)) return;
    Queue::main().async([weak = weakOf(&show), action, isPending = isPending_] {
        const auto done = qScopeGuard([&] { *isPending = false; });
        if (const auto show = weak.lock(); show && !show->documentIsClosing()) action(*show);
    });
}

ProgramComposer::ProgramComposer(HYProgramRenderingEngine& engine) : engine_(engine), tally_(engine) {}

PixelBufferRef ProgramComposer::renderLayers(Show& show, double time) {
    Frame frame{show, engine_.beginPicture(engine_.videoSize()), time, engine_.frameRate().seconds()};
    if (show.layers) {
        // The canvas only records meanwhile, so whoever wants the lock does not wait for the pixels.
        std::lock_guard lock(show.layers->renderingLock);
        followStack(show);
        warmUpLayers(frame);
        renderLayersOnAir(frame);
    }
    const PixelBufferRef picture = engine_.textureHelper_.finishPicture();
    keepPictureBelow(frame);
    for (const auto& [layer, nanoseconds] : frame.rendered)
        layer->renderTimes.setTimeRequiredToRender(nanoseconds + layer->drawingDuration());
    if (picture) engine_.notifyDelegatesWithFrame(picture, frame.cursor);
    tally_.publish();
    return picture;
}

// ---- Before the layers are drawn

void ProgramComposer::followStack(Show& show) {
    const auto before = std::exchange(arrangement_, show.layers->arrangement());
    const bool hasChanged = arrangement_ != before;
    markObscuredLayers(hasChanged);
    if (hasChanged && before)
        for (int index : before->onAir)
            if (const Layer& layer = before->layers[index]; layer->liveState() == HYLiveState::Off) layer->endCalls();

    const auto previewed = show.previewRenderingEngine ? show.previewRenderingEngine->preview() : nullptr;
    const Layer layer = previewed ? previewed->layer() : nullptr;
    if (std::exchange(previewedLayer_, layer.get()) != layer.get() || hasChanged)
        previewedIndex_ = int(arrangement_->layers.indexOf(layer));

    for (const Layer& added : show.layers->takeLayersToWarmUp()) {
        auto [pictures, decoding] = decodeElsewhere(storedPictures(added->composition()));
        coldLayers_.push_back({added, std::move(pictures), std::move(decoding)});
    }

    if (!hasChanged || !show.sourceRepository) return;
    QList<Ref<RenderedSource>> inUse;
    for (const auto& source : show.sourceRepository->sources())
        if (arrangement_->sourcesInUse.contains(source->identifier())) inUse.append(source);
    tally_.setSourcesInUse(inUse);
}

void ProgramComposer::markObscuredLayers(bool hasStackChanged) {
    const QList<Layer>& layers = arrangement_->layers;
    const auto covering = std::ranges::find_if(
        arrangement_->onAir, [&](int index) { return layers[index]->isOpaque && !showsPictureBelow(*layers[index]); });
    const int index = covering == arrangement_->onAir.end() ? int(layers.size()) : *covering;
    if (std::exchange(coveringIndex_, index) == index && !hasStackChanged) return;
    for (int i = 0; i < layers.size(); ++i) layers[i]->setIsObscured(i > index);
}

// Layers on air can't wait. Many others that come at once are spread over frames, so that none is late.
void ProgramComposer::warmUpLayers(const Frame& frame) {
    constexpr uint64_t budget = 2'000'000; // nanoseconds
    for (int index : arrangement_->onAir) warmUp(*arrangement_->layers[index], frame);
    const uint64_t begin = hostTime();
    for (auto next = coldLayers_.begin(); next != coldLayers_.end() && hostTime() - begin < budget;) {
        const auto cold = next++;
        const Layer layer = cold->layer.lock();
        if (cold->pictures.valid() && cold->pictures.wait_for(0s) != std::future_status::ready) {
            if (layer && layer->requestedSetting()) cold->decoding->hurry(); // it is to go on air
            continue;
        }
        if (layer) warmUp(*layer, frame);
        coldLayers_.erase(cold);
    }
}

void ProgramComposer::warmUp(HYVideoLayer& layer, const Frame& frame) const {
    if (layer.isCompositionInitialized.exchange(true)) return;
    for (const QString& key :
         {HYProtocolInputOnAir, HYProtocolInputLayerIsLive, HYProtocolInputSwitch, HYProtocolInputPreviewMode})
        feedInput(layer, key, false);
    feedInput(layer, HYProtocolInputObscured, true);
    feedInput(layer, HYProtocolInputReset, true);
    Canvas unseen(frame.canvas.size());
    layer.renderAtTime(unseen, frame.time, frame.frameDuration, {});
}

// ---- The layers

void ProgramComposer::renderLayersOnAir(Frame& frame) {
    const QList<Layer>& layers = arrangement_->layers;
    if (!arrangement_->onAir.isEmpty()) {
        frame.arguments = engine_.popEvent();
        frame.events = engine_.takeEvents();
        frame.isClicked = std::ranges::any_of(frame.events, [](const QVariant& event) {
            return event.toMap().value(HYProtocolEventID) == HYProtocolEventMultiviewDidSelectSourceEventID;
        });
    }
    // Of the layers that are off, only the one in the preview has a use for the values from below.
    bool isPreviewedFed = previewedIndex_ < 0;
    for (auto index = arrangement_->onAir.rbegin(); index != arrangement_->onAir.rend(); ++index) {
        if (*index <= previewedIndex_ && !std::exchange(isPreviewedFed, true) && *index != previewedIndex_)
            feedSharedValues(*layers[previewedIndex_], frame.sharedValues);
        runGuarded([&] { renderLayer(layers[*index], frame); }, QStringLiteral("a layer of the program"));
    }
    if (!isPreviewedFed) feedSharedValues(*layers[previewedIndex_], frame.sharedValues);
}

void ProgramComposer::renderLayer(const Layer& layer, Frame& frame) {
    const uint64_t begin = hostTime();
    // No other variant goes on air between the flags and the picture.
    std::lock_guard instance(layer->rendererInstanceLock());
    const RendererStateGuard state(*layer);
    feedSharedValues(*layer, frame.sharedValues);
    const auto setting = layer->liveSetting();
    if (!setting || layer->liveState() < HYLiveState::Live) return;

    feedPictureBelow(layer, *setting, frame);
    feedFrameInputs(*layer, frame);
    setting->setValueForSignalInputKeysForType(true, *layer);
    if (frame.isClicked) layer->followHand();
    layer->performWithCalls(
        [&] { layer->renderAtTime(frame.canvas, frame.time, frame.frameDuration, frame.arguments); });
    feedInput(*layer, HYProtocolInputCompositedLayersImage, {});
    readOutputs(*layer, *setting, frame);
    frame.rendered.emplace_back(layer, hostTime() - begin);
}

void ProgramComposer::feedPictureBelow(const Layer& layer, const HYVideoLayerSetting& setting, Frame& frame) const {
    if (!readsPictureBelow(*layer) || (!showsPictureBelow(*layer) && !setting.isSettingPreviewed())) return;
    const Image below = frame.canvas.picture();
    layer->feedValue(QVariant::fromValue(below), HYProtocolInputCompositedLayersImage);
    if (!setting.isSettingPreviewed() || frame.rendered.empty()) return;
    frame.previewedLayerOnAir = layer;
    frame.pictureBelowPreviewed = below;
}

void ProgramComposer::feedFrameInputs(HYVideoLayer& layer, const Frame& frame) const {
    const HYShowController& controller = *frame.show.showController;
    const int isLive = layer.liveState() == HYLiveState::Live;
    feedInput(layer, HYProtocolInputOnAir, isLive);
    feedInput(layer, HYProtocolInputLayerIsLive, isLive);
    feedInput(layer, HYProtocolInputObscured, false);
    feedInput(layer, HYProtocolInputShowIsRunning, int(controller.showState() == HYLiveState::Live));
    feedInput(layer, HYProtocolInputPreviewMode, false);
    feedInput(layer, HYProtocolInputFrameDuration, frame.frameDuration);
    feedInput(layer, HYProtocolInputFrameCount, qint64(engine_.totalFrameCount()));
    feedInput(layer, HYProtocolInputShowDuration, controller.showSettings->duration());
    feedInput(layer, HYProtocolInputShowTimer, controller.showTimer());
    feedInput(layer, HYProtocolInputEvents, frame.events);
    feedModifierKeys(layer, frame.arguments);

    // A composition that knows no switch begins anew for another variant.
    const bool hasSwitch = layer.inputKeys().contains(HYProtocolInputSwitch);
    if (hasSwitch) layer.feedValue(layer.switched.exchange(false), HYProtocolInputSwitch);
    if (!layer.inputKeys().contains(HYProtocolInputReset)) return;
    const bool isSwitched = !hasSwitch && layer.switched.exchange(false);
    layer.feedValue(layer.reset.exchange(false) || isSwitched, HYProtocolInputReset);
}

void ProgramComposer::readOutputs(HYVideoLayer& layer, HYVideoLayerSetting& setting, Frame& frame) {
    tally_.addSourcesOf(setting, layer, HYTallyStateProgram);
    layer.isOpaque = outputFlag(layer, HYProtocolOutputOpaque).value_or(false) && setting.areVideoInputsOpaque();
    if (outputFlag(layer, HYProtocolOutputDone).value_or(layer.liveState() == HYLiveState::LiveShutdown))
        layer.doneSignalReceived();
    for (const QString& key : setting.ports().sharedOutputKeys)
        frame.sharedValues.insert(key.mid(HYProtocolOutputSharedPrefix.size()), layer.valueForOutputKey(key));
    if (const CursorName cursor = layer.cursorName()) frame.cursor = cursor;
    if (outputFlag(layer, HYProtocolOutputStartShow) == true && layer.mayStartShow())
        startRequest_.send(frame.show, startShowUnlessStarted);
    if (outputFlag(layer, HYProtocolOutputStopShow) == true) stopRequest_.send(frame.show, stopShowUnlessStopped);
    setting.updateNameFallback(layer);
}

// The preview shows a variant that is on air over what really lies below it.
void ProgramComposer::keepPictureBelow(const Frame& frame) {
    const Layer keeper = std::exchange(keeperOfPictureBelow_, frame.previewedLayerOnAir).lock();
    if (keeper && keeper != frame.previewedLayerOnAir) keeper->lastLayersBelowImage = nullptr;
    if (frame.previewedLayerOnAir)
        frame.previewedLayerOnAir->lastLayersBelowImage = frame.pictureBelowPreviewed.pixels();
}

} // namespace vela
