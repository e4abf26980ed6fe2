#pragma once

#include "app/base/uikit/controls/kit/FormRow.h"

class QVBoxLayout;

namespace vela {

class ViewController;

// What rows lie on. Who clicks just beside a field, and types, switches nothing on air.
class FormGround : public QWidget {
protected:
    void mousePressEvent(QMouseEvent* event) override;
};

// Lays out a pane: one column of labels, one set of margins, and rows that are bound by key. It is needed only while
// the view is built. It paints no background, and undo is the model's business.
//
//     Form form(this);
//     form.choice("Mode:", "srtConnectionMode", {"Caller", "Listener"});
//     form.text("Host:", "srtHost").shownIf("isCaller");
//     form.number("Size:", "width", 2, 8192).addUnit("×").addNumber("height", 2, 8192).addUnit("px");
//     return form.view();
class Form {
public:
    enum class Style {
        Pane,
        SourceCard,  // the column of labels fits the longest
        Preferences, // wider margins, and all of one width
        Embedded,    // no margins
    };
    static constexpr int labelWidth = 104, margin = 10, rowSpacing = 6, groupSpacing = 8, preferencesWidth = 560;

    // Keys are those of the controller's `representedObject`, whichever that is at the time.
    explicit Form(ViewController* controller, Style style = Style::Pane);
    // The keys of the rows from here on are those of this object, which is held weakly.
    Form& bindTo(const Ref<Object>& object);
    Form& bindToRepresentedObject();

    FormRow& text(const QString& label, const QString& key, const QString& placeholder = {});
    FormRow& number(const QString& label, const QString& key, double minimum, double maximum, const QString& unit = {},
                    const QString& pattern = "0");
    FormRow& slider(const QString& label, const QString& key, double minimum, double maximum);
    FormRow& check(const QString& title, const QString& key);
    FormRow& choice(const QString& label, const QString& key, const QStringList& titles);
    FormRow& choiceOf(const QString& label, const QString& key, const QList<Choice>& choices);
    FormRow& choiceFollowing(const QString& label, const QString& key, const QString& listKey,
                             const QString& titleKey = {}, const QString& valueKey = {});
    // Read only.
    FormRow& value(const QString& label, const QString& key);
    FormRow& button(const QString& title, const QString& action);
    FormRow& note(const QString& text);
    // With no control it is a row to add to.
    FormRow& row(const QString& label = {}, QWidget* control = nullptr, const QString& key = {});
    // From margin to margin.
    FormRow& wide(QWidget* view);
    // Becomes a child of the controller. If its view is a form, that shares margins and label column.
    FormRow& child(const Ref<ViewController>& child);
    // Between groups: more room; a line; a title.
    void gap();
    FormRow& line();
    FormRow& section(const QString& title);
    // At the bottom right.
    FormRow& help(QWidget* button);

    // The finished view, which has no parent yet. Called once.
    QWidget* view();

private:
    FormRow& append(const std::optional<QString>& label);

    ViewController* const controller_;
    const Style style_;
    QWidget* const view_;
    QVBoxLayout* const column_;
    FormSubject subject_;
};

} // namespace vela
