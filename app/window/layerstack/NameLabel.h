#pragma once

#include <QPointer>
#include <QWidget>
#include <functional>

namespace vela {

class TextField;

// A name in a row, shortened at its end. One that can be renamed becomes a field at a double click: Return and leaving
// it take the text, Escape keeps the name. Single clicks go to the row.
class NameLabel : public QWidget {
public:
    explicit NameLabel(const QFont& font, QWidget* parent = nullptr);

    void setText(const QString& text);
    const QString& text() const { return text_; }
    void setOpacity(double opacity);
    // Names what is on air: in red, whatever the opacity.
    void setIsLive(bool isLive);
    void beginEditing() { beginEditing(text_, onRename); }
    // Edits another name in the label's place, which goes on showing its own.
    void beginEditing(const QString& name, const std::function<void(const QString&)>& rename);
    QSize sizeHint() const override;

    // Gets a text that differs from the name. It is the one set when editing began, whatever the label shows by then.
    std::function<void(const QString&)> onRename;
    // Editing has ended by a key: somebody else should take the keyboard.
    std::function<void()> onEndByKey;

protected:
    void paintEvent(QPaintEvent*) override;
    void resizeEvent(QResizeEvent*) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void endEditing(bool takesText);

    QString text_;
    double opacity_ = 1;
    bool isLive_ = false;
    QPointer<TextField> field_; // while it is edited
    QString textTaken_;
    std::function<void(const QString&)> renameEdited_;
};

} // namespace vela
