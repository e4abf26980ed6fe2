#pragma once

#include "platform/ui/Formatter.h"

#include <QLineEdit>
#include <functional>
#include <memory>

namespace vela {

// Whether the event ends what a user is typing: it is the key of a command, but not of one that edits the text, and no
// page that a presenter turns meanwhile.
bool isOtherCommand(const QEvent& event);

// A text field with a value behind its text. It checks while the user types; a text that is no value when editing ends
// is refused, and gives way to the value before editing began. Editing ends with Return, when the field loses the
// keyboard, and before a command of a menu or a click elsewhere. Bound as "value" it hands on the value, not the text.
class TextField : public QLineEdit {
    Q_OBJECT
public:
    enum class Command { Return, Tab, Backtab, Escape, Up, Down };

    explicit TextField(QWidget* parent = nullptr);

    void setFormatter(std::shared_ptr<const Formatter> formatter);
    bool isNumber() const { return formatter_ != nullptr; }
    virtual QVariant objectValue() const;
    virtual void setObjectValue(const QVariant& value); // spares what is being typed, unless each letter is heard
    // Asked before the field itself acts on the key; true when it is done.
    std::function<bool(Command)> onCommand;
    // Without a frame and not editable, as a label that can be edited at times.
    void setLooksLikeLabel(bool looks);
    // Ends editing, as Return does.
    void commit();
    // Hands on what is typed so far, and the user goes on: "1." counts as 1, and may become 1.5.
    void commitSoFar();
    // A number that was not finished never counts.
    void forgetNumber();

Q_SIGNALS:
    // The user has entered another value: at each keystroke, and at the end. Both spare a text that is refused.
    void valueEdited();
    void valueCommitted();
    // Why a letter or, when editing ended, the whole text was refused. An empty reason takes that back.
    void refused(const QString& reason);

protected:
    bool event(QEvent* event) override;
    bool eventFilter(QObject* receiver, QEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;

private:
    void takeText();
    void setRefusal(const QString& reason);
    void showValue();
    void showText(const QString& text);

    std::shared_ptr<const Formatter> formatter_;
    QVariant value_, valueBeforeEditing_; // the latter counts while the text is no value
    QString refusal_;
    bool isEdited_ = false;
};

} // namespace vela
