#pragma once

#include "platform/object/Object.h"

#include <QWidget>

class QGridLayout;
class QHBoxLayout;
class QLabel;

namespace vela {

struct BindingOptions;

// What the keys of a form's rows belong to.
struct FormSubject {
    Weak<Object> object;
    QString prefix; // of each key path
};

struct Choice {
    QString title; // empty for a line between the others
    QVariant value;
};

// One row of a `Form`: a label, controls beside it, and a note or an error below. Keys may be key paths. Each control
// is named after its key, a button after its action. All functions answer the row, so that they can be chained.
class FormRow : public QWidget {
    Q_OBJECT
public:
    static constexpr int controlHeight = 24, numberWidth = 72, gap = 8;

    // Without a label, which is not the same as an empty one, the controls take the whole width.
    FormRow(const FormSubject& subject, const std::optional<QString>& label, int labelWidth);

    // Adds any control. With a key its "value" is bound and written when editing ends; why the object's
    // `validateValueForKey` refuses one is shown below. Controls that can grow fill the row.
    FormRow& add(QWidget* control, const QString& key = {});
    FormRow& addText(const QString& key, const QString& placeholder = {});
    // `pattern` as NumberFormatter takes it. What lies outside of the range is refused.
    FormRow& addNumber(const QString& key, double minimum, double maximum, const QString& pattern = "0");
    FormRow& addSlider(const QString& key, double minimum, double maximum);
    FormRow& addCheck(const QString& title, const QString& key);
    // The key holds the index of the title.
    FormRow& addChoice(const QString& key, const QStringList& titles);
    FormRow& addChoiceOf(const QString& key, const QList<Choice>& choices);
    // Follows the list at `listKey`. Its entries are objects or maps, whose `titleKey` is shown and whose `valueKey` is
    // the value; where these are empty, the entry itself is.
    FormRow& addChoiceFollowing(const QString& key, const QString& listKey, const QString& titleKey = {},
                                const QString& valueKey = {});
    FormRow& addButton(const QString& title, const QString& action);
    // For a second control in the row; as wide as the first label.
    FormRow& addLabel(const QString& text);
    // A unit, or a sign between two controls.
    FormRow& addUnit(const QString& text);

    // A key with "!" before it means the opposite.
    FormRow& shownIf(const QString& key);
    FormRow& enabledIf(const QString& key);
    FormRow& toolTip(const QString& text);
    FormRow& note(const QString& text);
    FormRow& noteFrom(const QString& key);
    // The key holds a text or an Error; nothing is shown while it is empty.
    FormRow& errorFrom(const QString& key);
    FormRow& setError(const QString& text);
    QString error() const;

    // Calls the handler on the main thread with the key's value, now and at each change, while the row lives.
    FormRow& follow(const QString& key, std::function<void(const QVariant&)> handler);

    // The one that was added last; units don't count.
    template <typename T = QWidget> T* control() const { return qobject_cast<T*>(last_); }
    QLabel* label() const { return label_; }

private:
    void place(QWidget* control);
    void bind(QWidget* control, const QString& aspect, const QString& key, BindingOptions options);
    FormRow& followFlag(const QString& key, std::function<void(bool)> handler);
    void showNoteOrError();

    const FormSubject subject_;
    QGridLayout* const grid_;
    QHBoxLayout* const controls_;
    QLabel *label_ = nullptr, *note_ = nullptr, *errorText_ = nullptr;
    QWidget *first_ = nullptr, *last_ = nullptr, *error_ = nullptr;
    std::vector<Token> tokens_;
};

} // namespace vela
