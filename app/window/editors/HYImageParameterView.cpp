#include "app/window/editors/HYImageParameterView.h"

#include "app/base/shell/events/Troubles.h"
#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/fields/HYClickableTextField.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/core/rendering/HYRenderingTarget.h"
#include "app/core/rendering/NMVideoFrame.h"
#include "app/core/sources/AudibleSource.h"
#include "app/core/sources/SourceControls.h"
#include "app/core/sources/kinds/HYNoneVideoSource.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/window/mixer/HYAudioControl.h"
#include "app/window/previews/HYRenderingEngineView.h"
#include "app/window/previews/HYSourceMenuFactory.h"
#include "platform/graphics/Image.h"
#include "platform/graphics/QuickScaling.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/MainThread.h"
#include "platform/threads/Queue.h"
#include "platform/ui/Binding.h"
#include "platform/ui/Button.h"
#include "platform/ui/Images.h"
#include "platform/ui/ViewController.h"
#include "platform/ui/Views.h"

#include <QDropEvent>
#include <QPainter>

namespace vela {

// Brings the latest frame of a source to the well, in the size in which it is shown. What was left out while one was on
// its way is made up for, so the last frame always arrives.
class HYImageParameterView::Feed : public Object, public HYSourceDelegate {
public:
    struct Order {
        QSize size; // in pixels
        bool isMirrored = false;
        Seconds rest{0}; // after each picture
    };

    Feed(HYImageParameterView& well, const Ref<HYSource>& source) : well(&well), source_(source) {}

    void videoSourceDidScheduleFrame(HYSource&, const VideoFrameRef&) override { fetch(); }

    void setOrder(const Order& order) {
        {
            std::lock_guard lock(mutex_);
            order_ = order;
        }
        fetch();
    }

    HYImageParameterView* well; // main thread; null when it wants no more

private:
    void fetch() {
        std::unique_lock lock(mutex_);
        isOutOfDate_ = isInTransit_;
        if (std::exchange(isInTransit_, true)) return;
        const Order order = order_;
        lock.unlock(); // the thread that draws the program comes here, too
        Queue::global(Queue::Quality::Utility).async([self = refOf(this), order] {
            Queue::main().async([self, rest = order.rest, picture = self->scaledFrame(order)] {
                if (!self->well) return;
                if (std::exchange(self->well->picture_, picture) != picture) self->well->update();
                Queue::main().after(rest, [self] { self->goOn(); });
            });
        });
    }

    void goOn() {
        std::unique_lock lock(mutex_);
        isInTransit_ = false;
        if (!isOutOfDate_ || !well) return;
        lock.unlock();
        fetch();
    }

    PixelBufferRef scaledFrame(const Order& order) const {
        const auto source = source_.lock();
        const VideoFrameRef frame = source ? source->videoFrame() : nullptr;
        if (!frame || frame->videoSize().isEmpty() || order.size.isEmpty()) return nullptr;
        const QSize size = HYRenderingEngineView::viewport(frame->videoSize(), order.size).size();
        const PixelBufferRef scaled = quicklyScaled(frame->imageBuffer(), size);
        if (!scaled || !order.isMirrored) return scaled;
        return Image(scaled).transformed(QTransform(-1, 0, 0, 1, size.width(), 0)).pixels();
    }

    const Weak<HYSource> source_;
    std::mutex mutex_; // for the rest
    Order order_;
    bool isInTransit_ = false, isOutOfDate_ = false;
};

HYImageParameterView::HYImageParameterView(QWidget* parent)
    : QWidget(parent), sourceLabel_(HYSourceMenuFactory::createSourceLabel(this)) {
    setAcceptDrops(true);
    setAttribute(Qt::WA_OpaquePaintEvent);
    sourceLabel_->setFocusPolicy(Qt::NoFocus);
    sourceLabel_->setAcceptDrops(false);
    sourceLabel_->shouldHandleMouseEvent = [this](QMouseEvent& event) {
        return event.type() != QEvent::MouseButtonPress || !receivedClickOnSourceLabel ||
               !receivedClickOnSourceLabel(event);
    };
    removalToken_ = NotificationCenter::shared().observe(
        HYSourceRepositoryDidRemoveSourceNotification,
        [self = QPointer(this)](Notification& notice) {
            if (!self || !self->source_) return;
            const Ref<HYSource>& shown = self->source_;
            const auto repository = std::dynamic_pointer_cast<HYSourceRepository>(notice.sender);
            // Two shows may have a source of one identifier.
            if (notice.userInfo.value(HYSourceRepositoryNotificationSourceIdentifierKey) == shown->identifier() &&
                (!repository || repository->document() == shown->show()))
                self->updateSource(HYNoneVideoSource::sharedNoneSource());
        },
        Queue::main());
}

HYImageParameterView::~HYImageParameterView() {
    isShown_ = false;
    updateActivation();
}

// ---- The source

void HYImageParameterView::updateSource(const Ref<HYSource>& source) {
    if (source == source_) return;
    source_ = source;
    picture_ = nullptr;
    ptzControls_ = nullptr;
    sourceLabel_->clear();
    bindControl(sourceLabel_, "value", source, "name");
    updateActivation();
    observeSource();
    updateUIOverlays();
    update();
}

void HYImageParameterView::observeSource() {
    sourceTokens_.clear();
    if (!source_) return;
    const auto follow = [this](const char* key, void (HYImageParameterView::*react)()) {
        sourceTokens_.push_back(source_->observe(key, 0, [self = QPointer(this), react](const Change&) {
            Queue::main().async([self, react] {
                if (self) (self->*react)();
            });
        }));
    };
    for (const char* key : {"tallyState", "troubles.shown"}) follow(key, &QWidget::update);
    for (const char* key : {"hasPTZSupport", "ptzPositions", "hasAudio"})
        follow(key, &HYImageParameterView::updateUIOverlays);
}

void HYImageParameterView::updateActivation() {
    const Ref<HYSource> wanted = isShown_ && !isPaused_ ? source_ : nullptr;
    if (wanted == activatedSource_) return;
    if (const auto before = std::exchange(activatedSource_, wanted)) {
        before->removeDelegate(feed_.get());
        std::exchange(feed_, nullptr)->well = nullptr;
        before->deactivateForRenderingTarget(HYRenderingTargetPreview);
    }
    if (!wanted) return;
    feed_ = make<Feed>(*this, wanted);
    wanted->addDelegate(feed_);
    wanted->activateForRenderingTarget(HYRenderingTargetPreview);
    orderPictures();
}

// A thumbnail is not worth the time that scaling every frame would take.
void HYImageParameterView::orderPictures() {
    constexpr int thumbnailWidth = 120;
    if (feed_)
        feed_->setOrder({size() * devicePixelRatioF(), outputMirrored_, Seconds(width() > thumbnailWidth ? 0 : 0.06)});
}

void HYImageParameterView::pauseUpdating() {
    isPaused_ = true;
    updateActivation();
}

void HYImageParameterView::resumeUpdating() {
    isPaused_ = false;
    updateActivation();
}

// ---- What lies over the picture

void HYImageParameterView::setShowTallyLight(bool shows) {
    showTallyLight_ = shows;
    update();
}

void HYImageParameterView::setShowSourceLabel(bool shows) {
    sourceLabel_->setVisible(shows);
}

void HYImageParameterView::setShowPTZControls(bool shows) {
    showPTZControls_ = shows;
    updateUIOverlays();
}

void HYImageParameterView::setShowAudioMeter(bool shows) {
    showAudioMeter_ = shows;
    updateUIOverlays();
}

void HYImageParameterView::setDrawBorder(bool draws) {
    drawBorder_ = draws;
    update();
}

void HYImageParameterView::setOutputMirrored(bool isMirrored) {
    outputMirrored_ = isMirrored;
    orderPictures();
}

void HYImageParameterView::updateUIOverlays() {
    updateAudioMeter();
    updatePTZControls();
    layOutOverlays();
}

void HYImageParameterView::updateAudioMeter() {
    if (!showAudioMeter_ || !source_ || !source_->hasAudio()) {
        delete std::exchange(audioLevelMeter_, nullptr);
        return;
    }
    if (!audioLevelMeter_) audioLevelMeter_ = HYSourceMenuFactory::createAudioMeter(this);
    audioLevelMeter_->setLevelSource([weak = Weak<HYSource>(source_)] {
        const auto source = weak.lock();
        if (const auto audible = std::dynamic_pointer_cast<AudibleSource>(source)) return audible->levelMeterAverage();
        return (source ? source->meterValues() : std::nullopt).value_or(HYAudioMeterValues());
    });
}

void HYImageParameterView::updatePTZControls() {
    for (Button* button : std::exchange(recallButtons_, {})) {
        button->hide();
        deleteWidget(button);
    }
    if (!showPTZControls_ || !source_ || !source_->hasPTZSupport()) {
        ptzControls_ = nullptr;
        return;
    }
    if (!ptzControls_ && (ptzControls_ = viewFor(source_, PTZControlsViewRole))) {
        ptzControls_->view()->setParent(this);
        ptzControls_->view()->show();
    }
    for (const QVariant& position : source_->ptzPositions()) {
        auto* button = new Button(position.toMap().value("HYPTZPositionDescription").toString(), {}, this);
        QPalette colors = button->palette();
        colors.setColor(QPalette::Button, themeFor(this).translucentBackgroundColor);
        button->setPalette(colors);
        recallButtons_.append(button);
        connect(button, &Button::clicked, this, [this, preset = int(recallButtons_.size())] {
            source_->processPTZValues({{"HYDevicePTZRecallPreset", preset}, {"HYDevicePTZRecallSpeed", 0.2}});
        });
        button->show();
    }
}

void HYImageParameterView::layOutOverlays() {
    constexpr int margin = 7, gap = 5;
    HYSourceMenuFactory::setFrameOfSourceLabel(*sourceLabel_, audioLevelMeter_);
    if (audioLevelMeter_) HYSourceMenuFactory::setFrameOfAudioMeter(*audioLevelMeter_);
    const int inset = margin + (audioLevelMeter_ ? audioLevelMeter_->width() : 0);
    int limit = width() - inset;
    if (ptzControls_) {
        QWidget* controls = ptzControls_->view();
        controls->adjustSize();
        limit -= controls->width();
        controls->move(limit, margin);
    }
    QPoint place(inset, margin);
    for (Button* button : std::as_const(recallButtons_)) {
        button->adjustSize();
        if (place.x() > inset && place.x() + button->width() > limit) place = {inset, place.y() + button->height()};
        button->move(place);
        place.rx() += button->width() + gap;
    }
}

// ---- Drawing

void HYImageParameterView::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.fillRect(rect(), themeFor(this).wellColor);
    if (picture_) {
        const double scale = devicePixelRatioF();
        const QRectF pixels = HYRenderingEngineView::viewport(picture_->size(), size() * scale);
        painter.drawImage(QRectF(pixels.topLeft() / scale, pixels.size() / scale), PixelBuffer::image(picture_));
    }
    if (source_ && !sourceLabel_->isHidden()) drawTrouble(painter, source_->troubles->gravest());
    if (!showsDragHighlight_) return drawBorder(painter);
    painter.setOpacity(0.6);
    painter.fillRect(rect(), themeFor(this).selectionColor);
}

// Across the top of the picture, in which one would look for it.
void HYImageParameterView::drawTrouble(QPainter& painter, const Trouble& trouble) const {
    if (trouble.text.isEmpty() || trouble.weight == Trouble::Weight::Note) return;
    constexpr int height = 22, sign = 14, margin = 8;
    const HYTheme& theme = themeFor(this);
    const bool isError = trouble.weight == Trouble::Weight::Error;
    const QRect row(0, 0, width(), height);
    painter.fillRect(row, isError ? theme.errorRowColor : theme.warningRowColor);
    drawImage(painter, {margin, (height - sign) / 2.0, sign, sign},
              imageNamed("Warning", {}, isError ? theme.liveStateLiveColor : theme.liveStateLiveStartUpColor));
    painter.setFont(themeFont(Font::Note));
    painter.setPen(theme.foregroundColor);
    const QRect room = row.adjusted(2 * margin + sign, 0, -margin, 0);
    painter.drawText(room, Qt::AlignVCenter,
                     painter.fontMetrics().elidedText(trouble.text, Qt::ElideRight, room.width()));
}

void HYImageParameterView::drawBorder(QPainter& painter) const {
    QColor tally;
    if (showTallyLight_ && source_)
        tally = ValueTransformer::named("HYTallyStateToColorTransformer")
                    ->transform(toVariant(source_->tallyState()))
                    .value<QColor>();
    if (!tally.isValid() && !drawBorder_) return;
    const double line = tally.isValid() ? 5 : 1;
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(
        QPen(tally.isValid() ? tally : themeFor(this).borderColor, line, Qt::SolidLine, Qt::SquareCap, Qt::MiterJoin));
    painter.drawRect(QRectF(rect()).adjusted(line / 2, line / 2, -line / 2, -line / 2));
}

// ---- Mouse and drags

bool HYImageParameterView::event(QEvent* event) {
    switch (event->type()) {
    case QEvent::Show:
    case QEvent::Hide:
        isShown_ = event->type() == QEvent::Show;
        updateActivation();
        break;
    case QEvent::Resize:
    case QEvent::ScreenChangeInternal:
        orderPictures();
        layOutOverlays();
        break;
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonDblClick:
        // Other buttons open menus; what hears of a click may switch the program.
        if (auto& click = static_cast<QMouseEvent&>(*event); receivedClick && click.button() == Qt::LeftButton)
            receivedClick(click);
        return true;
    case QEvent::DragEnter:
    case QEvent::DragMove:
    case QEvent::Drop:
        handleDrag(static_cast<QDropEvent&>(*event));
        return true;
    case QEvent::DragLeave:
        setShowsDragHighlight(false);
        break;
    default:
        break;
    }
    return QWidget::event(event);
}

void HYImageParameterView::handleDrag(QDropEvent& event) {
    const DragInfo drag = dragInfo(event);
    const bool isDrop = event.type() == QEvent::Drop;
    const bool isOfUse = event.type() == QEvent::DragMove ? showsDragHighlight_
                                                          : processDragOperation && processDragOperation(drag, isDrop);
    setShowsDragHighlight(isOfUse && !isDrop);
    if (!isOfUse) return answerDrag(event, DragNone);
    const bool isOurs = hasDragType(*drag.data, HYSourcePasteboardType) || !hasDragType(*drag.data, "file");
    answerDrag(event, isOurs ? DragGeneric : operationForFiles(drag.operations));
}

void HYImageParameterView::setShowsDragHighlight(bool shows) {
    if (std::exchange(showsDragHighlight_, shows) != shows) update();
}

} // namespace vela
