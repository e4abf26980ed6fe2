#pragma once

#include <QWidget>
#include <functional>

class QLineEdit;

namespace vela {

// A row of fields of one digit each that behaves as one: the focus moves on with each digit, no field can be skipped,
// and a number that is pasted anywhere is spread over all.
class HYPINTextFieldHandler : public QWidget {
public:
    explicit HYPINTextFieldHandler(int digits);

    QString stringValue() const;
    // From the first field on; what is no digit is passed over. An empty text clears all.
    void setStringValue(const QString& pin);
    void clear();
    // Return in any of the fields.
    std::function<void()> onReturn;

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    bool acceptsFocus(int index) const;
    void controlTextDidChange(int index, const QString& before);

    QList<QLineEdit*> fields_;
    QStringList digits_; // what the fields held after the last edit that was taken
};

} // namespace vela
