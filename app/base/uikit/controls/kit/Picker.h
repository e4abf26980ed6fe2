#pragma once

#include <QIcon>
#include <QVariant>
#include <QWidget>
#include <functional>
#include <optional>

class QListWidget;
class QVBoxLayout;

namespace vela {

class TextField;

struct PickerItem {
    QString title, detail; // the second line
    QIcon image;
    QVariant value; // the owner's
    bool isHeading = false, isEnabled = true;
    QString toolTip;                // of a disabled row without a second line also that: why it is disabled
    QString words;                  // never shown: what else somebody may search it by
    bool hasInfo = false;           // an info button shows while the row is selected
    std::optional<bool> isFavorite; // a star, for what can be a favourite
    // Of what can be downloaded: a button that installs or removes it, or how far the download is, from 0 to 1.
    enum class Package { None, Available, Downloading, Installed } package = Package::None;
    double progress = 0;

    static PickerItem heading(const QString& title) { return {.title = title, .isHeading = true}; }
};

// What a popover shows to choose from: a search field that has the keyboard, rows under headings, and buttons below.
// The selection follows the pointer and the arrow keys; a click or Return chooses.
class Picker : public QWidget {
    Q_OBJECT
public:
    enum class Rows { Icons, Pictures }; // of 24 in rows of 36; of 64 × 36 in rows of 48
    explicit Picker(Rows rows = Rows::Icons, QWidget* parent = nullptr);

    // The row that is selected stays so while the number of rows is the same.
    void setItems(const QList<PickerItem>& items);
    // The items that the search has left. Headings without rows are gone.
    const QList<PickerItem>& shownItems() const { return shown_; }
    int selectedRow() const;
    void selectRow(int row);
    // In this view's coordinates.
    QRect rowRect(int row) const;
    TextField* searchField() const { return search_; }
    QListWidget* list() const { return list_; }
    void addFooter(QWidget* widget);

    // What to say to somebody who looks here in vain; "Nothing found" without an answer.
    std::function<QString(const QString& search)> advice;
    std::function<void(const PickerItem&)> onChoose, onFavorite, onPackage;
    // The user pulls an enabled row away; the handler runs the drag.
    std::function<void(const PickerItem&)> onDrag;
    std::function<void(const PickerItem&, const QRect& button)> onInfo;

    // High enough for all rows, up to 530; searching does not change it.
    QSize sizeHint() const override;

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void showEvent(QShowEvent*) override;

private:
    void filter();
    void selectBestMatch(const QString& search);
    void step(int direction);
    void choose(int row);
    void click(const QPoint& point);
    void drag(const QPoint& point);
    bool isSelectable(int row) const;

    const Rows rows_;
    TextField* const search_;
    QListWidget* const list_;
    QVBoxLayout* const footer_;
    QList<PickerItem> items_, shown_;
    std::optional<QPoint> pressed_; // until the button is released or a drag begins
};

} // namespace vela
