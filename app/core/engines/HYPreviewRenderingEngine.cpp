#include "app/core/engines/HYPreviewRenderingEngine.h"

#include "app/core/engines/FrameInputs.h"
#include "app/core/engines/TallyReport.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/HYVideoLayerSetting.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/rendering/compositions/LatestComments.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/show/Show.h"
#include "platform/data/Bundle.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Guard.h"
#include "platform/threads/HostClock.h"

namespace vela {

namespace {
constexpr double previewFrameDuration = 0.016; // seconds, whatever the show's rate
}

HYPreviewRenderingEngine::HYPreviewRenderingEngine(QSize videoSize, const Ref<Show>& document)
    : ShowEngine(document, QStringLiteral("PreviewRenderingThread"), false),
      tally_(std::make_unique<TallyReport>(*this)) {
    recalibrateWithSize(videoSize);
}

HYPreviewRenderingEngine::~HYPreviewRenderingEngine() = default;

void HYPreviewRenderingEngine::setup() {
    ShowEngine::setup();
    const Ref<LayerStack> stack = document()->layers;
    if (!stack) return;
    observations_.push_back(stack->selectedSetting.observe(
        this, [this](const Ref<Object>& now) { switchPreview(std::dynamic_pointer_cast<HYVideoLayerSetting>(now)); },
        New | Initial));
    observations_.push_back(NotificationCenter::shared().observe(
        this, HYLayerStackRenderOnceNotification, stack.get(), [this](Notification& notice) {
            for (const QVariant& entry : notice.userInfo.value(HYLayerStackSettingsKey).toList())
                addSettingToRenderOfflineOnRenderThread(fromVariant<Ref<HYVideoLayerSetting>>(entry).value_or(nullptr));
        }));
}

void HYPreviewRenderingEngine::cleanup() {
    observations_.clear();
    switchPreview(nullptr);
    ShowEngine::cleanup();
    if (renderingIsRunning()) return;
    takeOver(nullptr);
    tally_->publish();
}

// ---- Requests

void HYPreviewRenderingEngine::switchPreview(const Ref<HYVideoLayerSetting>& setting) {
    Ref<HYVideoLayerSetting> before = setting; // freed outside the lock
    std::lock_guard lock(stateMutex_);
    nextPreview_.swap(before);
}

Ref<HYVideoLayerSetting> HYPreviewRenderingEngine::preview() const {
    std::lock_guard lock(stateMutex_);
    return preview_;
}

void HYPreviewRenderingEngine::addSettingToRenderOfflineOnRenderThread(const Ref<HYVideoLayerSetting>& setting) {
    std::lock_guard lock(stateMutex_);
    if (setting) renderOfflineOnceQueue_.insert(setting);
}

void HYPreviewRenderingEngine::performRenderTasks() {
    std::lock_guard lock(stateMutex_);
    const bool hasWork = nextPreview_ || preview_ || !renderOfflineOnceQueue_.empty();
    isPassRequested_ = renderingIsRunning_ && hasWork;
    if (isPassRequested_) stateChanged_.notify_all();
}

void HYPreviewRenderingEngine::pauseRenderingWaitUntilPaused(bool wait, double timeout) {
    std::unique_lock lock(stateMutex_);
    if (--useCount_ != 0) return;
    renderingPaused_ = true;
    if (wait) stateChanged_.wait_for(lock, clockSpan(Seconds(timeout)), [this] { return !isDrawingPreview_; });
}

void HYPreviewRenderingEngine::unpauseRendering() {
    std::lock_guard lock(stateMutex_);
    if (++useCount_ == 1) renderingPaused_ = false;
}

// ---- The thread

void HYPreviewRenderingEngine::renderingLoop() {
    constexpr Seconds patience(1); // then it looks whether the show is still there
    for (;;) {
        std::unique_lock lock(stateMutex_);
        stateChanged_.wait_for(lock, patience, [this] { return isPassRequested_ || renderingShouldStop_; });
        if (renderingShouldStop_) return;
        const bool isRequested = std::exchange(isPassRequested_, false);
        lock.unlock();
        const Ref<Show> show = document();
        if (!show) return;
        if (isRequested) renderPass(show->masterRenderTime());
    }
}

void HYPreviewRenderingEngine::renderPass(double time) {
    const uint64_t begin = hostTime();
    std::unique_lock lock(stateMutex_);
    const Ref<HYVideoLayerSetting> setting = nextPreview_;
    const bool draws = isDrawingPreview_ = setting && !renderingPaused_;
    lock.unlock();
    runGuarded(
        [&] {
            takeOver(setting);
            draws ? renderPreviewAtTime(*setting, time) : tally_->publish();
        },
        QStringLiteral("the preview"));
    lock.lock();
    isDrawingPreview_ = false;
    lock.unlock();
    stateChanged_.notify_all();

    renderWaitingSettings(time, draws ? setting.get() : nullptr);
    renderDuration_ = double(hostTime() - begin) / 1e9;
}

// The new variant's sources come first, so that one which both have stays on.
void HYPreviewRenderingEngine::takeOver(const Ref<HYVideoLayerSetting>& next) {
    const Ref<HYVideoLayerSetting> before = preview();
    if (next == before) return;
    if (next) {
        next->isSettingPreviewed = true;
        next->activateSourcesForRenderingTarget(HYRenderingTargetPreview);
        next->forgetSeenSignals();
    }
    if (before) {
        before->isSettingPreviewed = false;
        if (const auto layer = before->layer()) layer->lastLayersBelowImage = nullptr;
        feedInput(*before, HYProtocolInputCompositedLayersImage, {});
        before->deactivateSources();
    }
    std::lock_guard lock(stateMutex_);
    preview_ = next;
}

// Halved as often as nobody misses a pixel, for compositions look the same in each size. Not to the very size of a
// view: texts are set anew for each, and views are dragged.
QSize HYPreviewRenderingEngine::sizeToDraw() const {
    QSize size = videoSize();
    const QSize seen = seenSize(size);
    if (seen.isEmpty()) return {};
    const auto canBeHalved = [](int length, int seen) { return length % 2 == 0 && length / 2 >= seen; };
    while (canBeHalved(size.width(), seen.width()) && canBeHalved(size.height(), seen.height())) size /= 2;
    return size;
}

void HYPreviewRenderingEngine::renderPreviewAtTime(HYVideoLayerSetting& setting, double time) {
    const Ref<HYVideoLayer> layer = setting.layer();
    if (!layer) return;
    const RenderArguments arguments = popEvent();
    const QVariantMap shared = layer->sharedValuesFromLayersBelow();
    for (auto value = shared.begin(); value != shared.end(); ++value) feedInput(setting, value.key(), *value);
    feedModifierKeys(setting, arguments);
    const QSize size = sizeToDraw();
    Canvas unseen(videoSize());
    Canvas& canvas = size.isEmpty() ? unseen : beginPicture(size);
    if (size != videoSize()) canvas.beQuick();
    render(setting, canvas, time, layer->lastLayersBelowImage(), arguments);

    tally_->addSourcesOf(setting, *layer, HYTallyStatePreview);
    tally_->publish();
    if (size.isEmpty()) return;
    if (const auto picture = textureHelper_.finishPicture()) notifyDelegatesWithFrame(picture, setting.cursorName());
}

// Renders as many of the waiting variants as there is time for; the others wait for the next pass. So does the one that
// this pass has drawn, if it has changed since: it may not be drawn any more.
void HYPreviewRenderingEngine::renderWaitingSettings(double time, const HYVideoLayerSetting* drawn) {
    constexpr double budget = 0.2; // seconds
    Ref<HYVideoLayerSetting> waitsAgain;
    for (const double begin = hostSeconds(); hostSeconds() - begin <= budget;) {
        std::unique_lock lock(stateMutex_);
        if (renderOfflineOnceQueue_.empty() || renderingShouldStop_) break;
        const auto setting = renderOfflineOnceQueue_.extract(renderOfflineOnceQueue_.begin()).value().lock();
        lock.unlock();
        if (!setting) continue;
        if (setting.get() == drawn) {
            if (setting->hasChanged()) waitsAgain = setting;
            continue;
        }
        const auto draw = [&] {
            Canvas unseen(videoSize());
            render(*setting, unseen, time, nullptr, {});
            return setting->hasChanged();
        };
        // After a signal, say, the composition has set inputs of its own.
        runGuarded(
            [&] {
                if (draw()) draw();
            },
            QStringLiteral("a variant"));
    }
    addSettingToRenderOfflineOnRenderThread(waitsAgain);
}

void HYPreviewRenderingEngine::render(HYVideoLayerSetting& setting, Canvas& canvas, double time,
                                      const PixelBufferRef& below, const RenderArguments& arguments) {
    const auto layer = setting.layer();
    QVariantMap comments;
    for (const QString& key : {HYProtocolInputLiveComment, HYProtocolInputLatestComments})
        if (layer && layer->inputKeys().contains(key)) comments.insert(key, layer->valueForInputKey(key));
    // A press that it takes counts as seen, so `LiveSwitches` waits until the inputs have followed.
    const std::lock_guard instance(setting.rendererInstanceLock());
    const RendererStateGuard state(setting);
    feedInput(setting, HYProtocolInputPreviewMode, true);
    feedInput(setting, HYProtocolInputLayerIsLive, setting.isLiveSetting());
    for (const auto& [key, comment] : comments.asKeyValueRange()) feedInput(setting, key, comment);
    if (setting.inputKeys().contains(HYProtocolInputCompositedLayersImage))
        setting.feedValue(QVariant::fromValue(below ? Image(below) : getLayersBelowPlaceholderImage()),
                          HYProtocolInputCompositedLayersImage);
    setting.setValueForSignalInputKeysForType(false, setting);
    setting.renderAtTime(canvas, time, previewFrameDuration, arguments);
    if (!setting.isLiveSetting()) setting.updateNameFallback(setting);
}

Image HYPreviewRenderingEngine::getLayersBelowPlaceholderImage() {
    const QSize size = videoSize();
    if (layersBelowPlaceHolder_ && layersBelowPlaceHolder_.size() == size) return layersBelowPlaceHolder_;
    const auto composition =
        Composition::fromFile(Bundle::main().resource(QStringLiteral("LayersBelowImage"), QStringLiteral("qtz")));
    layersBelowPlaceHolder_ = composition ? Image(CompositionRenderer(composition).renderImage(size, 0))
                                          : Image::color(Qt::transparent).cropped(QRect({}, size));
    return layersBelowPlaceHolder_;
}

} // namespace vela
