#pragma once

#include "app/base/uikit/controls/kit/Fonts.h"

class QHBoxLayout;

namespace vela {

class Button;

// A flat square button that shows only a symbol of the application's images.
Button* symbolButton(const QString& image, const QString& action, const QString& toolTip, int side = 22);

// The strip with which a pane or a group begins: its title, and buttons at the right.
class HeaderStrip : public QWidget {
    Q_OBJECT
public:
    static constexpr int stripHeight = 22;
    explicit HeaderStrip(const QString& title = {}, QWidget* parent = nullptr);

    Label* titleLabel() const { return title_; }
    // Buttons stand in the order in which they are added: minus before plus. Each is named after its action.
    Button* addButton(const QString& image, const QString& action, const QString& toolTip);
    void addWidget(QWidget* widget);
    // Stands right behind the title.
    void addBadge(QWidget* widget);
    // An invalid colour is the usual one.
    void setColor(const QColor& color);
    // The strip of a group that can be closed: a click beside the buttons, Space or Return ask for the other state,
    // and a triangle shows while it is closed.
    void setClosed(bool isClosed);

Q_SIGNALS:
    void clicked();

protected:
    void paintEvent(QPaintEvent*) override;
    void mousePressEvent(QMouseEvent*) override;
    void mouseReleaseEvent(QMouseEvent*) override;
    void keyPressEvent(QKeyEvent*) override;

private:
    QHBoxLayout* const row_;
    Label* const title_;
    QColor color_;
    bool isClosable_ = false, isClosed_ = false;
};

// What an empty list shows at its top, with the help button, if any, beside it.
QWidget* emptyListNote(const QString& text, QWidget* helpButton = nullptr);

} // namespace vela
