#include "app/window/columns/MonitorView.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/window/previews/HYRenderingEngineView.h"

#include <QLabel>
#include <QPainter>

namespace vela {

namespace {
constexpr int Inset = 5, FrameWidth = 2, InfoInset = 20;
}

MonitorView::MonitorView(int leastWidth, QWidget* parent)
    : QWidget(parent),
      picture(new HYRenderingEngineView(this)),
      leastWidth_(leastWidth),
      info_(wrappingLabel({}, Font::Text)) {
    setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Ignored);
    info_->setParent(this);
    info_->setAlignment(Qt::AlignHCenter | Qt::AlignTop);
    info_->setAttribute(Qt::WA_TransparentForMouseEvents);
    info_->hide();
    folding_.setDuration(int(themeFor(this).collapseDuration * 1000));
    connect(&folding_, &QVariantAnimation::valueChanged, this, [this](const QVariant& value) {
        if (folding_.state() == QAbstractAnimation::Running) setOpenness(value.toDouble());
    });
}

void MonitorView::setVideoSize(QSize size) {
    if (size.isEmpty()) return;
    videoSize_ = size;
    fitPicture();
    if (didChangeHeight) didChangeHeight();
}

void MonitorView::setInfoText(const QString& text) {
    info_->setText(text);
    info_->setVisible(!text.isEmpty());
}

QString MonitorView::infoText() const {
    return info_->text();
}

void MonitorView::setFrameColor(const QColor& color) {
    frameColor_ = color;
    update();
}

void MonitorView::setCollapsed(bool collapsed, bool animated) {
    if (std::exchange(isCollapsed_, collapsed) == collapsed) return;
    folding_.stop();
    const double target = collapsed ? 0 : 1;
    if (!animated) return setOpenness(target);
    folding_.setStartValue(openness_);
    folding_.setEndValue(target);
    folding_.start();
}

void MonitorView::setOpenness(double openness) {
    openness_ = openness;
    if (didChangeHeight) didChangeHeight();
}

int MonitorView::naturalHeight(int width) const {
    const double aspect = std::max(double(videoSize_.width()) / videoSize_.height(), 4.0 / 3);
    return qRound((width - 2 * Inset) / aspect) + 2 * Inset;
}

int MonitorView::leastHeight() const {
    return naturalHeight(leastWidth_ + 2 * Inset);
}

void MonitorView::fitPicture() {
    const QRect room = rect().adjusted(Inset, Inset, -Inset, -Inset);
    const QRect place =
        room.isEmpty() ? QRect() : HYRenderingEngineView::viewport(videoSize_, room.size()).translated(room.topLeft());
    picture->setGeometry(place); // an empty one is not scaled for
    info_->setGeometry(room.adjusted(InfoInset, InfoInset, -InfoInset, 0));
    update();
}

void MonitorView::paintEvent(QPaintEvent*) {
    if (!frameColor_.isValid() || picture->geometry().isEmpty()) return;
    QPainter(this).fillRect(picture->geometry().adjusted(-FrameWidth, -FrameWidth, FrameWidth, FrameWidth),
                            frameColor_);
}

} // namespace vela
