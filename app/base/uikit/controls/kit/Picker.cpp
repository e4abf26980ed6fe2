#include "app/base/uikit/controls/kit/Picker.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/values/Texts.h"
#include "platform/threads/Queue.h"
#include "platform/ui/Images.h"
#include "platform/ui/TextField.h"

#include <QApplication>
#include <QListWidget>
#include <QMouseEvent>
#include <QPainter>
#include <QPointer>
#include <QScrollBar>
#include <QStyledItemDelegate>
#include <QVBoxLayout>

namespace vela {

namespace {

constexpr int inset = 10, searchHeight = 24, mostHeight = 530, buttonSide = 22;

int heightOf(const PickerItem& item, Picker::Rows rows) {
    return item.isHeading ? 24 : rows == Picker::Rows::Icons ? 36 : 48;
}

QRect starRect(const QRect& row) {
    return {row.right() - 5 - buttonSide, row.center().y() + 1 - buttonSide / 2, buttonSide, buttonSide};
}

QRect infoRect(const QRect& row, const PickerItem& item) {
    return starRect(row).translated(item.isFavorite ? -buttonSide : 0, 0);
}

QRect packageRect(const QRect& row, const PickerItem& item) {
    return infoRect(row, item).translated(item.hasInfo ? -buttonSide : 0, 0);
}

bool hasPackageButton(const PickerItem& item) {
    return item.package == PickerItem::Package::Available || item.package == PickerItem::Package::Installed;
}

void drawProgress(QPainter& painter, const QRect& place, double progress) {
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(textColor(Tone::Primary));
    painter.setBrush(Qt::NoBrush);
    painter.drawEllipse(place);
    painter.setBrush(textColor(Tone::Primary));
    painter.drawPie(place, 90 * 16, -qRound(progress * 360 * 16));
}

void drawText(QPainter& painter, const QRect& rect, int alignment, const QString& text, Font font, Tone tone) {
    painter.setFont(themeFont(font));
    painter.setPen(textColor(tone));
    painter.drawText(rect, alignment | Qt::TextSingleLine,
                     painter.fontMetrics().elidedText(text, Qt::ElideRight, rect.width()));
}

bool matches(const PickerItem& item, const QString& search) {
    return folded(item.title).contains(folded(search)) ||
           hasWords(item.title + ' ' + item.detail + ' ' + item.words, search);
}

void drawFitted(QPainter& painter, const QRectF& place, const QIcon& image) {
    if (image.isNull()) return;
    QSizeF size = imageSize(image);
    QRectF rect({}, size.isEmpty() ? place.size() : size.scaled(place.size(), Qt::KeepAspectRatio));
    rect.moveCenter(place.center());
    drawImage(painter, rect, image.isMask() ? imageTintedWithColor(image, textColor(Tone::Primary)) : image);
}

class RowPainter : public QStyledItemDelegate {
public:
    RowPainter(Picker& picker, Picker::Rows rows) : QStyledItemDelegate(&picker), picker_(picker), rows_(rows) {}

    QSize sizeHint(const QStyleOptionViewItem&, const QModelIndex& index) const override {
        return {0, heightOf(picker_.shownItems().value(index.row()), rows_)};
    }

    void paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override {
        const PickerItem item = picker_.shownItems().value(index.row());
        const QRect row = option.rect;
        if (item.isHeading)
            return drawText(*painter, row.adjusted(inset, 4, -inset, 0), Qt::AlignVCenter, item.title, Font::Header,
                            Tone::Secondary);
        const bool isSelected = option.state & QStyle::State_Selected;
        painter->save();
        if (isSelected) painter->fillRect(row, HYTheme::sharedTheme().selectionColor);
        if (!item.isEnabled) painter->setOpacity(0.45);
        const QSize size = rows_ == Picker::Rows::Icons ? QSize(24, 24) : QSize(64, 36);
        const QRect picture({row.left() + inset, row.top() + (row.height() - size.height()) / 2}, size);
        drawFitted(*painter, picture, item.image);

        QRect texts = row.adjusted(inset + size.width() + inset, 0, -inset, 0);
        const auto drawButton = [&](const QRect& place, const QString& name) {
            drawFitted(*painter, place.adjusted(4, 4, -4, -4), imageNamed(name));
            texts.setRight(place.left());
        };
        if (item.isFavorite && (*item.isFavorite || isSelected))
            drawButton(starRect(row), *item.isFavorite ? "Favorite" : "FavoriteOff");
        if (item.hasInfo && isSelected) drawButton(infoRect(row, item), "Info");
        if (hasPackageButton(item) && isSelected)
            drawButton(packageRect(row, item),
                       item.package == PickerItem::Package::Installed ? "trash" : "icloud.and.arrow.down");
        if (item.package == PickerItem::Package::Downloading) {
            drawProgress(*painter, packageRect(row, item).adjusted(4, 4, -4, -4), item.progress);
            texts.setRight(packageRect(row, item).left());
        }
        drawTexts(*painter, texts, item, isSelected);
        painter->restore();
    }

private:
    static void drawTexts(QPainter& painter, const QRect& rect, const PickerItem& item, bool isSelected) {
        const QString detail = item.detail.isEmpty() && !item.isEnabled ? item.toolTip : item.detail;
        if (detail.isEmpty()) return drawText(painter, rect, Qt::AlignVCenter, item.title, Font::Text, Tone::Primary);
        const int half = rect.height() / 2;
        drawText(painter, rect.adjusted(0, 0, 0, -half), Qt::AlignBottom, item.title, Font::Text, Tone::Primary);
        drawText(painter, rect.adjusted(0, half + 2, 0, 0), Qt::AlignTop, detail, Font::Note,
                 isSelected ? Tone::Primary : Tone::Secondary);
    }

    const Picker& picker_;
    const Picker::Rows rows_;
};

} // namespace

Picker::Picker(Rows rows, QWidget* parent)
    : QWidget(parent), rows_(rows), search_(new TextField), list_(new QListWidget), footer_(new QVBoxLayout) {
    search_->setObjectName("search");
    search_->setPlaceholderText("Search");
    search_->setFixedHeight(searchHeight);
    search_->setClearButtonEnabled(true);
    search_->addAction(imageNamed("Search", {14, 14}, textColor(Tone::Secondary)), QLineEdit::LeadingPosition);
    search_->onCommand = [this](TextField::Command command) {
        using enum TextField::Command;
        if (command == Return) choose(selectedRow());
        // Return ends typing, but who has found nothing goes on.
        if (command == Return && isVisible())
            Queue::main().async([field = QPointer(search_)] {
                if (field) field->setFocus();
            });
        if (command == Up || command == Down) step(command == Up ? -1 : 1);
        return command == Return || command == Up || command == Down;
    };
    connect(search_, &QLineEdit::textChanged, this, &Picker::filter);
    setFocusProxy(search_);

    list_->setItemDelegate(new RowPainter(*this, rows));
    list_->setFrameShape(QFrame::NoFrame);
    list_->setFocusPolicy(Qt::NoFocus);
    list_->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    list_->setVerticalScrollMode(QAbstractItemView::ScrollPerPixel);
    list_->setAutoScroll(false); // not under the pointer
    list_->setMouseTracking(true);
    list_->viewport()->setAutoFillBackground(false);
    list_->viewport()->installEventFilter(this);

    auto* top = new QVBoxLayout;
    top->setContentsMargins(8, 8, 8, 8);
    top->addWidget(search_);
    footer_->setContentsMargins(8, 6, 8, 0);
    footer_->setSpacing(6);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 8);
    column->setSpacing(0);
    column->addLayout(top);
    column->addWidget(list_, 1);
    column->addLayout(footer_);
}

void Picker::setItems(const QList<PickerItem>& items) {
    const int selected = selectedRow(), scrolled = list_->verticalScrollBar()->value();
    const qsizetype rows = shown_.size();
    items_ = items;
    filter();
    if (rows == shown_.size()) {
        selectRow(selected);
        list_->doItemsLayout();
        list_->verticalScrollBar()->setValue(scrolled);
    }
    updateGeometry();
}

void Picker::filter() {
    const QString search = search_->text().trimmed();
    list_->clear();
    shown_.clear();
    const auto dropEmptyHeading = [this] {
        if (!shown_.isEmpty() && shown_.last().isHeading) shown_.removeLast();
    };
    for (const PickerItem& item : items_) {
        if (item.isHeading) dropEmptyHeading();
        if (item.isHeading || matches(item, search)) shown_.append(item);
    }
    dropEmptyHeading();
    for (const PickerItem& item : shown_) (new QListWidgetItem(item.title, list_))->setToolTip(item.toolTip);
    search.isEmpty() ? selectRow(-1) : selectBestMatch(search);
}

// Return then takes what is called so, before what has the text somewhere in its name, or only in its description.
void Picker::selectBestMatch(const QString& search) {
    const auto distance = [&](const PickerItem& item) {
        const QString title = folded(item.title), text = folded(search);
        const int place = title.startsWith(text) ? 0 : title.endsWith(text) ? 1 : title.contains(text) ? 2 : 3;
        return std::pair(place, title.size()); // the shorter says less besides
    };
    int best = -1;
    for (int row = 0; row < shown_.size(); ++row)
        if (isSelectable(row) && (best < 0 || distance(shown_[row]) < distance(shown_[best]))) best = row;
    selectRow(best);
    if (best >= 0) list_->scrollToItem(list_->item(best));
}

bool Picker::isSelectable(int row) const {
    return row >= 0 && row < shown_.size() && !shown_[row].isHeading &&
           (shown_[row].isEnabled || shown_[row].package != PickerItem::Package::None);
}

int Picker::selectedRow() const {
    return list_->currentRow();
}

void Picker::selectRow(int row) {
    list_->setCurrentRow(isSelectable(row) ? row : -1);
    // The search field has the keyboard: screen readers know by it alone what Return would choose.
    const PickerItem item = shown_.value(selectedRow());
    search_->setAccessibleDescription(item.detail.isEmpty() ? item.title : item.title + ", " + item.detail);
}

QRect Picker::rowRect(int row) const {
    return list_->visualItemRect(list_->item(row)).translated(list_->viewport()->mapTo(this, QPoint()));
}

void Picker::step(int direction) {
    for (int row = selectedRow() + direction; row >= 0 && row < shown_.size(); row += direction) {
        if (!isSelectable(row)) continue;
        selectRow(row);
        return list_->scrollToItem(list_->item(row));
    }
}

// Handlers get copies: they may set other items, or close the popover.
void Picker::choose(int row) {
    if (isSelectable(row) && shown_[row].isEnabled && onChoose) onChoose(PickerItem(shown_[row]));
}

void Picker::click(const QPoint& point) {
    const int row = list_->indexAt(point).row();
    if (!isSelectable(row)) return;
    const PickerItem item = shown_[row];
    const QPoint within = list_->viewport()->mapTo(this, point);
    if (item.isFavorite && onFavorite && starRect(rowRect(row)).contains(within)) return onFavorite(item);
    const QRect info = infoRect(rowRect(row), item);
    if (item.hasInfo && onInfo && info.contains(within)) return onInfo(item, info);
    if (hasPackageButton(item) && onPackage && packageRect(rowRect(row), item).contains(within)) return onPackage(item);
    choose(row);
}

void Picker::drag(const QPoint& point) {
    if ((point - *pressed_).manhattanLength() < QApplication::startDragDistance()) return;
    const int row = list_->indexAt(*std::exchange(pressed_, std::nullopt)).row();
    if (isSelectable(row) && shown_[row].isEnabled) onDrag(PickerItem(shown_[row]));
}

bool Picker::eventFilter(QObject*, QEvent* event) {
    const QEvent::Type type = event->type();
    if (type == QEvent::Paint && shown_.isEmpty() && !search_->text().isEmpty()) {
        const QString advised = advice ? advice(search_->text()) : QString();
        QPainter painter(list_->viewport());
        painter.setFont(themeFont(Font::Text));
        painter.setPen(textColor(Tone::Secondary));
        painter.drawText(list_->viewport()->rect().adjusted(16, 8, -16, 0),
                         Qt::AlignTop | Qt::AlignHCenter | Qt::TextWordWrap,
                         advised.isEmpty() ? "Nothing found" : advised);
    }
    if (type != QEvent::MouseMove && type != QEvent::MouseButtonPress && type != QEvent::MouseButtonRelease &&
        type != QEvent::MouseButtonDblClick)
        return false;
    const auto& mouse = *static_cast<QMouseEvent*>(event);
    const QPoint point = mouse.position().toPoint();
    selectRow(list_->indexAt(point).row());
    if (type == QEvent::MouseMove) {
        if (pressed_ && onDrag && mouse.buttons() & Qt::LeftButton) drag(point);
    } else if (mouse.button() == Qt::LeftButton) {
        if (type != QEvent::MouseButtonRelease)
            pressed_ = point;
        else if (std::exchange(pressed_, std::nullopt))
            click(point);
    }
    return true;
}

void Picker::addFooter(QWidget* widget) {
    widget->setFixedHeight(searchHeight);
    footer_->addWidget(widget);
}

QSize Picker::sizeHint() const {
    int height = searchHeight + 24 + footer_->sizeHint().height();
    for (const PickerItem& item : items_) height += heightOf(item, rows_);
    return {360, std::min(height, mostHeight)};
}

void Picker::showEvent(QShowEvent*) {
    search_->setFocus();
}

} // namespace vela
