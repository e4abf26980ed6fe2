#pragma once

#include <QIcon>
#include <QWidget>
#include <functional>
#include <memory>

class QHBoxLayout;
class QLabel;
class QVBoxLayout;

namespace vela {

class HYTableView;
class Menu;
class OutlineSource;
enum class HYFileAction;

// A row of either list of the new-show window: the picture of a show, and lines of text beside it.
class ShowRow : public QWidget {
public:
    static constexpr int margin = 20, buttonHeight = 28, buttonWidth = 120; // of all panes of the window

    explicit ShowRow(const QSize& pictureSize);
    void setImage(const QIcon& image);
    void setSelected(bool isSelected);

protected:
    void addLine(QWidget* line);
    void addSecondaryLine(QLabel* line);
    // At the right.
    void addButton(QWidget* button);
    void paintEvent(QPaintEvent*) override;

private:
    const QSize pictureSize_;
    QHBoxLayout* const row_;
    QVBoxLayout* const lines_;
    QList<QLabel*> secondaryLines_;
    QIcon image_;
    bool isSelected_ = false;
};

// A list of such rows, which show the selection also while the keyboard is elsewhere.
HYTableView* makeShowList(OutlineSource* source);
// The file menu of a row, with so many of its actions. `chosen` is called when the menu has closed.
std::unique_ptr<Menu> makeFileMenu(int actions, std::function<void(HYFileAction)> chosen);

} // namespace vela
