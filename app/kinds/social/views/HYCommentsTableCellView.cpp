#include "app/kinds/social/views/HYCommentsTableCellView.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/buttons/HYThemeLiveStateButton.h"
#include "app/base/uikit/controls/fields/HYRelativeDateLabel.h"
#include "app/base/uikit/controls/kit/Card.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/base/uikit/values/HYLiveState.h"
#include "app/kinds/social/comments/StrangersInput.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Images.h"
#include "platform/ui/ValueTransformer.h"

#include <QPainter>
#include <QPainterPath>
#include <QPointer>
#include <QTimer>

namespace vela {

namespace {

const bool added = ValueTransformer::add(
    "HYCommentsDateValueTransformer", {[](const QVariant& date) {
        return QVariant(relativeDateText(date.typeId() == QMetaType::QDateTime ? date.toDateTime() : QDateTime()));
    }});

constexpr int inset = Card::buttonInset, pictureSide = 32, iconSide = 14, headHeight = 18, dateWidth = 96;
constexpr QSize liveSize(48, 28), starSize(22, 22);
constexpr int textLeft = Card::distance + inset + pictureSide + inset, textTop = Card::distance + 5 + headHeight;

int textWidthIn(int width) {
    return std::max(40, width - textLeft - starSize.width() - liveSize.width() - 2 * inset - Card::distance);
}

// Answers its height.
int layOut(QTextLayout& layout, const HYComment& comment, int cellWidth) {
    QTextOption option;
    option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    layout.setTextOption(option);
    layout.setFont(themeFont(Font::Text));
    layout.setText(shownText(comment.comment, LongestShownComment).simplified());
    layout.setCacheEnabled(true);
    double height = 0;
    layout.beginLayout();
    for (QTextLine line = layout.createLine(); line.isValid(); line = layout.createLine()) {
        line.setLineWidth(textWidthIn(cellWidth));
        line.setPosition({0, height});
        height += line.height();
    }
    layout.endLayout();
    return qCeil(height);
}

} // namespace

QString relativeDateText(const QDateTime& date, const QDateTime& now) {
    if (!date.isValid()) return QStringLiteral("");
    const qint64 age = std::clamp<qint64>(date.secsTo(now), 0, std::numeric_limits<qint32>::max());
    const qint64 hours = age / 3600, minutes = age / 60 % 60;
    if (hours == 0) return minutes == 0 ? QStringLiteral("just now") : QStringLiteral("%1 min ago").arg(minutes);
    return minutes == 0 ? QStringLiteral("%1 h ago").arg(hours)
                        : QStringLiteral("%1 h %2 min ago").arg(hours).arg(minutes);
}

HYCommentsTableCellView::HYCommentsTableCellView(Ref<HYComment> shown, SwitchLive switchLive, QWidget* parent)
    : QWidget(parent),
      comment(std::move(shown)),
      starButton_(symbolButton("FavoriteOff", {}, "Favorite")),
      liveButton_(new HYThemeLiveButton({}, this)),
      dateLabel_(new HYRelativeDateLabel(this)) {
    starButton_->setParent(this);
    starButton_->setObjectName("starButton");
    starButton_->setAlternateImage(imageNamed("Favorite"));
    connect(starButton_, &Button::clicked, this, [this] { comment->isFavorite = !comment->isFavorite(); });
    liveButton_->setObjectName("liveButton");
    liveButton_->setFont(themeFont(Font::Live));
    connect(liveButton_, &Button::clicked, this, [this, switchLive] {
        if (liveButton_->isPressedForOn() != comment->isLive()) switchLive(comment);
    });
    dateLabel_->setFont(themeFont(Font::Note));
    dateLabel_->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    setTone(dateLabel_, Tone::Secondary);
    dateLabel_->setDateValue(comment->date);

    for (const char* key : {"isLive", "isFavorite", "userImage"})
        observers_.push_back(comment->observe(key, New, [cell = QPointer(this)](const Change&) {
            dispatch_async_to_main_if_needed([cell] {
                if (cell) cell->updateCell();
            });
        }));
    updateCell();
    // Not for the rows that are scrolled past.
    QTimer::singleShot(100, this, [this] { comment->loadUserImage(); });
}

int HYCommentsTableCellView::heightOf(const HYComment& comment, int width) {
    QTextLayout layout;
    return std::max(leastHeight, textTop + layOut(layout, comment, width) + inset);
}

void HYCommentsTableCellView::updateCell() {
    liveButton_->setLiveState(int(comment->isLive() ? HYLiveState::Live : HYLiveState::Off));
    starButton_->setState(comment->isFavorite());
    starButton_->setVisible(comment->isFavorite() || underMouse());
    update();
}

bool HYCommentsTableCellView::event(QEvent* event) {
    if (event->type() == QEvent::Enter || event->type() == QEvent::Leave) updateCell();
    return QWidget::event(event);
}

void HYCommentsTableCellView::resizeEvent(QResizeEvent*) {
    layOut(text_, *comment, width());
    const QRect live({width() - Card::distance - inset - liveSize.width(), Card::distance + inset}, liveSize);
    liveButton_->setGeometry(live);
    starButton_->setGeometry({live.topLeft() + QPoint(-starSize.width() - inset / 2, 3), starSize});
    dateLabel_->setGeometry(textLeft + textWidthIn(width()) - dateWidth, textTop - headHeight, dateWidth, headHeight);
}

void HYCommentsTableCellView::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
    Card::draw(painter, rect().adjusted(Card::distance, Card::distance, -Card::distance, 0),
               themeFor(this).sourceRepositoryCellColor);
    paintPicture(painter);

    const QRect head(textLeft, textTop - headHeight, textWidthIn(width()) - dateWidth, headHeight);
    const QString author = shownText(comment->userName, LongestShownName).simplified();
    painter.setPen(textColor(Tone::Primary));
    painter.setFont(themeFont(Font::Name));
    painter.drawText(head, Qt::AlignVCenter | Qt::TextSingleLine,
                     painter.fontMetrics().elidedText(author, Qt::ElideRight, head.width()));
    text_.draw(&painter, {textLeft, textTop});
}

void HYCommentsTableCellView::paintPicture(QPainter& painter) const {
    const QRectF place(Card::distance + inset, Card::distance + 6, pictureSide, pictureSide);
    QPainterPath circle;
    circle.addEllipse(place);
    painter.fillPath(circle, themeFor(this).wellColor);
    painter.save();
    painter.setClipPath(circle);
    painter.drawImage(place, comment->userImage());
    painter.restore();
    painter.drawImage(QRectF(place.right() - iconSide + 3, place.bottom() - iconSide + 3, iconSide, iconSide),
                      comment->socialSourceServiceIcon());
}

} // namespace vela
