#include "app/base/uikit/controls/buttons/HYThemeShowStateButton.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Images.h"
#include "platform/ui/Toolbar.h"

#include <QEvent>
#include <QLayout>
#include <QPainter>
#include <cmath>

namespace vela {

namespace {

struct OutputKind {
    unsigned type;
    const char* image;
};
constexpr OutputKind outputKinds[] = {
    {HYShowStateProvider::Recording, "RecordIcon"},         {HYShowStateProvider::Stream, "StreamIcon"},
    {HYShowStateProvider::Playout, "PlayoutIcon"},          {HYShowStateProvider::Fullscreen, "FullscreenIcon"},
    {HYShowStateProvider::NDISender, "NDISenderIcon"},      {HYShowStateProvider::AudioOutput, "SpeakerActive"},
    {HYShowStateProvider::PartnerCall, "WebRTCSourceIcon"},
};

constexpr int margin = 12, iconSide = 12, iconStep = 16, buttonHeight = 32;

} // namespace

HYThemeShowStateButton::HYThemeShowStateButton(const QString& action, QWidget* parent)
    : HYThemeLiveStateButton(QString(), action, parent) {
    QFont face = themeFont(Font::Name);
    face.setWeight(QFont::DemiBold);
    setFont(face);
    resizing_.setDuration(250);
    connect(&resizing_, &QVariantAnimation::valueChanged, this,
            [this](const QVariant& width) { setFixedWidth(width.toInt()); });
    layoutIcons();
}

void HYThemeShowStateButton::setShowController(const Ref<HYShowStateProvider>& controller) {
    showController_ = controller;
    stateToken_.reset();
    optionsToken_.reset();
    outputsToken_.reset();
    if (controller) {
        const QPointer<HYThemeShowStateButton> self = this;
        stateToken_ = controller->observe("showState", New | Initial, [self, weak = showController_](const Change&) {
            dispatch_async_to_main_if_needed([self, weak] {
                if (const auto show = weak.lock(); show && self)
                    self->setLiveState(show->valueForKey("showState").toInt());
            });
        });
        auto changed = [self, weak = showController_](const Notification& notice) {
            if (!isSameObject(notice.sender, weak)) return;
            dispatch_async_to_main_if_needed([self] {
                if (self) self->animateIconChange();
            });
        };
        auto& center = NotificationCenter::shared();
        optionsToken_ = center.observe(HYShowControllerOutputDestinationStartStopOptionsDidChangeNotification, changed);
        outputsToken_ = center.observe(HYShowControllerOutputDestinationStateDidChangeNotification, changed);
    }
    layoutIcons();
}

void HYThemeShowStateButton::setToolbarItem(ToolbarItem* item) {
    toolbarItem_ = item;
    if (item) item->layout()->setAlignment(this, Qt::AlignRight | Qt::AlignVCenter); // beside the status
    layoutIcons();
}

void HYThemeShowStateButton::setLiveState(int liveState) {
    HYThemeLiveStateButton::setLiveState(liveState);
    animateIconChange();
}

// Several changes in one turn of the main loop make one layout.
void HYThemeShowStateButton::animateIconChange() {
    if (std::exchange(isChangePending_, true)) return;
    Queue::main().async([self = QPointer<HYThemeShowStateButton>(this)] {
        if (!self) return;
        self->isChangePending_ = false;
        self->layoutIcons();
    });
}

double HYThemeShowStateButton::titleWidth() const {
    return QFontMetricsF(font()).horizontalAdvance(title());
}

QSize HYThemeShowStateButton::sizeHint() const {
    return {width_, buttonHeight};
}

void HYThemeShowStateButton::layoutIcons() {
    setTitle(liveState() ? tr("Stop Show") : tr("Start Show"));
    const HYTheme& theme = themeFor(this);
    const auto controller = showController_.lock();
    const unsigned goesWithShow =
        liveState() ? HYShowStateProvider::StopsWithShow : HYShowStateProvider::StartsWithShow;
    double x = margin + titleWidth() + 8;
    icons_.clear();
    for (const OutputKind& kind : outputKinds) {
        if (!controller || !controller->getValueOfProperty(goesWithShow, kind.type).toBool()) continue;
        const int state = controller->getValueOfProperty(HYShowStateProvider::HighestLiveState, kind.type).toInt();
        const QColor color = theme.colorForLiveState(state);
        icons_.append({kind.image, QRectF(std::round(x), 0, iconSide, iconSide), color});
        x += iconStep;
    }
    const int before = width_;
    width_ = int(std::ceil(icons_.isEmpty() ? margin + titleWidth() : icons_.last().place.right())) + margin;
    resizing_.stop();
    if (!before || before == width_ || !isVisible()) {
        setFixedWidth(width_);
    } else {
        resizing_.setStartValue(width());
        resizing_.setEndValue(width_);
        resizing_.start();
    }
    if (toolbarItem_) {
        // The toolbar stays as it is while the title changes and icons come and go. Only more than four need more.
        const int width = std::max(fontMetrics().horizontalAdvance(tr("Start Show")) + 96, width_);
        toolbarItem_->setMinSize({width, 0});
        toolbarItem_->setMaxSize({width, QWIDGETSIZE_MAX});
    }
    updateGeometry();
    update();
}

void HYThemeShowStateButton::changeEvent(QEvent* event) {
    HYThemeLiveStateButton::changeEvent(event);
    if (event->type() == QEvent::FontChange) layoutIcons();
}

void HYThemeShowStateButton::paintEvent(QPaintEvent*) {
    const HYTheme& theme = themeFor(this);
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(theme.colorForLiveState(liveState() ? liveState() : 1));
    painter.setBrush(isHighlighted() ? HYHighlightedColor(theme.wellColor) : theme.wellColor);
    painter.drawRoundedRect(QRectF(rect()).adjusted(0.5, 0.5, -0.5, -0.5), 3, 3);
    painter.drawText(QRectF(margin, 0, titleWidth() + 1, height()), Qt::AlignVCenter | Qt::AlignLeft, title());
    for (const Icon& icon : icons_) {
        const QRectF place = icon.place.translated(0, std::floor((height() - iconSide) / 2.0));
        drawImage(painter, place, imageNamed(icon.image, {}, icon.color));
    }
    drawFocusRing(painter, 3);
}

} // namespace vela
