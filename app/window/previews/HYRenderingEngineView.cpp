#include "app/window/previews/HYRenderingEngineView.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/fields/HYClickableTextField.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/audio/mixes/HYAudioMixConfiguration.h"
#include "app/window/mixer/HYAudioControl.h"
#include "app/window/mixer/MixLevels.h"
#include "app/window/previews/HYSourceMenuFactory.h"
#include "app/window/previews/RendererEvents.h"
#include "platform/graphics/Image.h"
#include "platform/graphics/QuickScaling.h"
#include "platform/threads/Locks.h"
#include "platform/ui/Binding.h"
#include "platform/ui/Cursors.h"
#include "platform/ui/pictures/PictureOverlay.h"

#include <QMouseEvent>
#include <QPainter>
#include <QScopeGuard>
#include <QWindow>

namespace vela {

namespace {

const QColor OnAirColor = QColor::fromRgbF(1, 0, 0, 0.4f);
constexpr double OnAirBorder = 5;

// Pixel on pixel, unless the picture is still one for the size before.
QRect placeOfPicture(QSize picture, QSize backing) {
    const QSize room = backing - picture;
    const bool fits = std::min(room.width(), room.height()) == 0;
    return fits ? QRect(QPoint(room.width() / 2, room.height() / 2), picture)
                : HYRenderingEngineView::viewport(picture, backing);
}

} // namespace

// The part of the view that other threads see.
class HYRenderingEngineView::Scaler : public Object, public HYRenderingEngineDelegate {
public:
    struct Order {
        Weak<HYRenderingEngine> engine;
        QSize backingSize; // empty while the view is hidden
        bool isMirrored = false;
    };

    void change(const std::function<void(Order&)>& edit) {
        {
            std::lock_guard lock(mutex_);
            edit(order_);
        }
        isOutOfDate_ = true;
        render();
    }

    void didRenderFrame(HYRenderingEngine&, const PixelBufferRef&) override {
        if (room()->isEmpty()) return; // the view asks when it comes back
        isOutOfDate_ = true;
        render();
    }

    std::optional<QSize> room() const override {
        std::lock_guard lock(mutex_);
        return order_.backingSize;
    }

    void didChangeCursor(HYRenderingEngine& engine, const CursorName& cursor) override {
        if (view && view->renderingEngine().get() == &engine)
            view->setCursor(cursorWithName(cursor.value_or(QString())));
    }

    // Main thread. The view paints only what the overlay leaves to it.
    void present() const {
        if (!overlay) return view->update();
        const double scale = view->backingScale_;
        const PixelBufferRef& picture = view->picture_;
        overlay->present({.picture = picture,
                          .place = picture ? placeOfPicture(picture->size(), view->size() * scale) : QRect(),
                          .pattern = PictureOverlay::Pattern(view->backgroundStyle_),
                          .scale = scale,
                          .frameColor = OnAirColor,
                          .frameWidth = view->drawProgramOutIndicator_ ? qRound(OnAirBorder * scale) : 0});
        view->update(QRegion(view->rect()) - overlay->covered());
    }

    HYRenderingEngineView* view = nullptr; // main thread; null when it has gone
    std::shared_ptr<PictureOverlay> overlay;

private:
    // A slot is given back only when the main thread has the picture. What was left out until then is made up for,
    // since the engine may have paused.
    void render() {
        if (!slots_.tryTake()) return;
        isOutOfDate_ = false;
        renderQueue_.async([self = refOf(this)] {
            PixelBufferRef picture;
            const auto handOver = qScopeGuard([&] {
                Queue::main().async([self, picture] {
                    self->slots_.give();
                    if (self->view) self->view->showPicture(picture);
                    if (self->isOutOfDate_) self->render();
                });
            });
            picture = self->scaledLatestFrame();
        });
    }

    PixelBufferRef scaledLatestFrame() {
        std::unique_lock lock(mutex_);
        const Order order = order_;
        lock.unlock();
        const auto engine = order.engine.lock();
        const PixelBufferRef frame = engine ? engine->latestFrame() : nullptr;
        if (!frame || order.backingSize.isEmpty()) return nullptr;
        // A view that was cut to the picture's shape gets no bars from rounding.
        const QSize fitted = viewport(frame->size(), order.backingSize).size(), bars = order.backingSize - fitted;
        const QSize size = bars.width() + bars.height() <= 4 && fitted != frame->size() ? order.backingSize : fitted;
        const bool isSame = scaled_ && scaled_->size() == size && isScaledMirrored_ == order.isMirrored;
        if (isSame && scaledFrame_.lock() == frame) return scaled_;
        const Image scaled = quicklyScaled(frame, size);
        scaledFrame_ = frame;
        isScaledMirrored_ = order.isMirrored;
        return scaled_ =
                   (isScaledMirrored_ ? scaled.transformed(QTransform(-1, 0, 0, 1, size.width(), 0)) : scaled).pixels();
    }

    const Queue renderQueue_{QStringLiteral("HYRenderingEngineView.renderQueue")};
    Semaphore slots_{2};
    std::atomic<bool> isOutOfDate_ = false;
    mutable std::mutex mutex_;
    Order order_;

    // The queue's: what stands still is not scaled again.
    std::weak_ptr<const PixelBuffer> scaledFrame_;
    PixelBufferRef scaled_;
    bool isScaledMirrored_ = false;
};

namespace {

QBrush patternOf(HYRenderingEngineView::BackgroundStyle style) {
    constexpr int cell = 8;
    constexpr QRgb dark = 0xff3d3d3d, light = 0xff505050;
    QImage tile(2 * cell, 2 * cell, QImage::Format_RGB32);
    for (int y = 0; y < tile.height(); ++y) {
        for (int x = 0; x < tile.width(); ++x) {
            const bool isStripes = style == HYRenderingEngineView::BackgroundStyle::Stripes;
            tile.setPixel(x, y, (isStripes ? (x + y) / cell : x / cell + y / cell) % 2 ? light : dark);
        }
    }
    return QBrush(tile);
}

} // namespace

HYRenderingEngineView::HYRenderingEngineView(QWidget* parent)
    : QWidget(parent), scaler_(make<Scaler>()), sourceLabel_(HYSourceMenuFactory::createSourceLabel(this)) {
    scaler_->view = this;
    scaler_->overlay = PictureOverlay::over(this);
    setAttribute(Qt::WA_OpaquePaintEvent);
    setMouseTracking(true);
    setFocusPolicy(Qt::ClickFocus);

    sourceLabel_->setText(QStringLiteral("Program Output"));
    sourceLabel_->shouldHandleMouseEvent = [this](QMouseEvent& event) {
        if (event.type() == QEvent::MouseButtonPress && receivedClickOnSourceLabel) receivedClickOnSourceLabel(event);
        return false;
    };
}

HYRenderingEngineView::~HYRenderingEngineView() {
    while (pauseCount_ > 0) resume();
    scaler_->view = nullptr;
    if (const auto engine = renderingEngine()) engine->removeDelegate(scaler_.get());
}

void HYRenderingEngineView::updateRenderingEngine(const Ref<HYRenderingEngine>& engine) {
    const auto before = renderingEngine();
    if (before == engine) return;
    while (pauseCount_ > 0) resume();
    if (before) before->removeDelegate(scaler_.get());
    engine_ = engine;
    if (engine) engine->addDelegate(scaler_);
    setCursor(cursorWithName(engine ? engine->latestCursor().value_or(QString()) : QString()));
    scaler_->change([&](Scaler::Order& order) { order.engine = engine; });
}

void HYRenderingEngineView::pause() {
    ++pauseCount_;
    if (const auto engine = renderingEngine()) engine->pauseRenderingWaitUntilPaused(true, 0.1);
}

void HYRenderingEngineView::resume() {
    if (pauseCount_ == 0) return;
    --pauseCount_;
    if (const auto engine = renderingEngine()) engine->unpauseRendering();
}

// ---- The picture

QRect HYRenderingEngineView::viewport(QSize picture, QSize view) {
    const QSizeF size = QSizeF(picture).scaled(view, Qt::KeepAspectRatio);
    return {int((view.width() - size.width()) / 2), int((view.height() - size.height()) / 2),
            std::max(1, int(size.width())), std::max(1, int(size.height()))};
}

void HYRenderingEngineView::setBackgroundStyle(BackgroundStyle style) {
    backgroundStyle_ = style;
    scaler_->present();
}

void HYRenderingEngineView::setOutputMirrored(bool isMirrored) {
    scaler_->change([&](Scaler::Order& order) { order.isMirrored = isMirrored; });
}

void HYRenderingEngineView::setDrawProgramOutIndicator(bool draws) {
    drawProgramOutIndicator_ = draws;
    scaler_->present();
}

void HYRenderingEngineView::reshape(bool isShown) {
    backingScale_ = devicePixelRatioF();
    const bool isSeen = isShown && isExposed_;
    scaler_->change([&](Scaler::Order& order) { order.backingSize = isSeen ? size() * backingScale_ : QSize(); });
    scaler_->present();
    layOutOverlays();
}

void HYRenderingEngineView::showPicture(const PixelBufferRef& picture) {
    if (devicePixelRatioF() != backingScale_) reshape(isVisible()); // beneath an overlay nothing is painted
    if (std::exchange(picture_, picture) != picture) scaler_->present();
}

void HYRenderingEngineView::paintEvent(QPaintEvent*) {
    if (devicePixelRatioF() != backingScale_) reshape(isVisible()); // on another screen
    const QRect pixels = picture_ ? placeOfPicture(picture_->size(), size() * backingScale_) : QRect();
    const QRectF place(QPointF(pixels.topLeft()) / backingScale_, QSizeF(pixels.size()) / backingScale_);
    const bool isOpaque = picture_ && picture_->attachments.opaque;
    QPainter painter(this);
    if (!isOpaque || !place.contains(rect())) painter.fillRect(rect(), Qt::black);
    if (!picture_) return;

    // Nothing is painted that the picture hides: for large areas Qt would wake up threads of its own each time.
    QImage image = PixelBuffer::image(picture_);
    if (isOpaque)
        image.reinterpretAsFormat(QImage::Format_RGB32);
    else if (backgroundStyle_ != BackgroundStyle::Black)
        painter.fillRect(place, patternOf(backgroundStyle_));
    painter.drawImage(place, image);
    if (!drawProgramOutIndicator_) return;
    constexpr double inset = OnAirBorder / 2;
    painter.setPen(QPen(OnAirColor, OnAirBorder, Qt::SolidLine, Qt::SquareCap, Qt::MiterJoin));
    painter.drawRect(place.adjusted(inset, inset, -inset, -inset));
}

// ---- Label and meter

void HYRenderingEngineView::setShowSourceLabel(bool shows) {
    sourceLabel_->setVisible(shows);
}

void HYRenderingEngineView::setShowAudioMeter(bool shows) {
    if (shows == bool(audioLevelMeter_)) return;
    delete std::exchange(audioLevelMeter_, nullptr);
    if (shows) {
        audioLevelMeter_ = HYSourceMenuFactory::createAudioMeter(this);
        if (const auto graph = audioGraph.lock()) {
            audioLevelMeter_->setLevelSource(levelSourceForMix(graph, graph->masterMixID()));
            bindControl(audioLevelMeter_, "muted", graph->configurationForMix(graph->masterMixID()), "mute");
        }
    }
    layOutOverlays();
}

void HYRenderingEngineView::layOutOverlays() {
    HYSourceMenuFactory::setFrameOfSourceLabel(*sourceLabel_, audioLevelMeter_);
    if (audioLevelMeter_) HYSourceMenuFactory::setFrameOfAudioMeter(*audioLevelMeter_);
}

// ---- Mouse and keys

bool HYRenderingEngineView::event(QEvent* event) {
    switch (event->type()) {
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonDblClick:
    case QEvent::MouseButtonRelease:
    case QEvent::MouseMove: {
        const auto& mouse = static_cast<QMouseEvent&>(*event);
        isRightButtonDown_ = mouse.buttons() & Qt::RightButton;
        push(rendererEvent(mouse), mouse.position());
        return true;
    }
    case QEvent::KeyPress:
    case QEvent::KeyRelease: { // the window gets them, too
        const auto& key = static_cast<QKeyEvent&>(*event);
        if (const auto translated = rendererEvent(key)) push(*translated, mousePlace_);
        break;
    }
    case QEvent::FocusOut: // a menu has opened, and takes the release for itself
        if (std::exchange(isRightButtonDown_, false)) push({.type = RendererEvent::RightMouseUp}, mousePlace_);
        break;
    case QEvent::Show:
        if (QWindow* handle = window()->windowHandle()) handle->installEventFilter(this);
        isExposed_ = true;
        reshape(true);
        break;
    case QEvent::Hide:
        reshape(false);
        break;
    case QEvent::Resize:
        reshape(isVisible());
        break;
    default:
        break;
    }
    return QWidget::event(event);
}

// Compositions also hear of a pointer that is just outside, so that they know when it has left. A window on another
// workspace is as visible as before, but exposed no more.
bool HYRenderingEngineView::eventFilter(QObject* watched, QEvent* event) {
    constexpr int reach = 20;
    const QWindow* handle = window()->windowHandle();
    if (event->type() == QEvent::Expose && watched == handle && isExposed_ != handle->isExposed()) {
        isExposed_ = !isExposed_;
        reshape(isVisible());
    }
    if (event->type() != QEvent::MouseMove || !isVisible() || !isActiveWindow()) return false;
    const auto& mouse = static_cast<QMouseEvent&>(*event);
    const QPointF place = mapFromGlobal(mouse.globalPosition());
    const QRectF bounds = rect();
    if (!mouse.buttons() && !bounds.contains(place) && bounds.adjusted(-reach, -reach, reach, reach).contains(place))
        push(rendererEvent(mouse), place);
    return false;
}

// Places count across the picture, not across the bars beside it.
void HYRenderingEngineView::push(const RendererEvent& event, QPointF place) {
    mousePlace_ = place;
    const auto engine = renderingEngine();
    if (!engine) return;
    const QRectF shown = picture_ ? viewport(picture_->size(), size()) : rect();
    engine->pushEvent(event, {place.x() - shown.left(), shown.bottom() - place.y()}, shown.size());
}

} // namespace vela
