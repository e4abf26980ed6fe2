#pragma once

#include <QTimeEdit>

namespace vela {

// A length of time below a day, as hours, minutes and seconds. What is typed counts when the field is left, at Return,
// and before a click, an arrow key or a command; Escape gives it up. Its text is bright while it has the keyboard or
// holds more than zero. Bound as "value" it hands on seconds, as a double.
class HYDatePicker : public QTimeEdit {
    Q_OBJECT
public:
    explicit HYDatePicker(QWidget* parent = nullptr);

    // Without a signal.
    void setSeconds(double seconds);
    double seconds() const;
    bool isHighlighted() const { return isHighlighted_; }

    bool valueIsValid = false; // for its owner

    void stepBy(int steps) override;

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;

private:
    void setHighlighted(bool isHighlighted);

    bool isHighlighted_ = false;
};

} // namespace vela
