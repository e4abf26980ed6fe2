#include "app/base/uikit/controls/kit/Form.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/menus/KeyRoute.h"
#include "app/base/uikit/controls/views/HYThemeView.h"
#include "platform/ui/Binding.h"
#include "platform/ui/TextField.h"
#include "platform/ui/ViewController.h"

#include <QMouseEvent>
#include <QVBoxLayout>
#include <algorithm>

namespace vela {

namespace {

int marginOf(Form::Style style) {
    return style == Form::Style::Embedded ? 0 : style == Form::Style::Preferences ? 2 * Form::margin : Form::margin;
}

void fitLabels(const QWidget& view) {
    const auto rows = view.findChildren<FormRow*>();
    int longest = 0;
    for (const FormRow* row : rows)
        if (row->label())
            longest = std::max(longest, row->label()->fontMetrics().horizontalAdvance(row->label()->text()));
    for (const FormRow* row : rows)
        if (row->label()) row->label()->setFixedWidth(longest > 0 ? std::min(longest + 2, Form::labelWidth) : 0);
}

} // namespace

void FormGround::mousePressEvent(QMouseEvent* event) {
    const int place = qRound(event->position().y());
    const bool isBesideField = std::ranges::any_of(findChildren<QWidget*>(), [&](const QWidget* control) {
        const int top = control->mapTo(this, QPoint()).y(), bottom = top + control->height();
        return place >= top - Form::rowSpacing && place < bottom + Form::rowSpacing && control->isVisible() &&
               isTyping(keyHolderOf(control));
    });
    if (isBesideField) holdTyping();
    QWidget::mousePressEvent(event);
}

Form::Form(ViewController* controller, Style style)
    : controller_(controller), style_(style), view_(new FormGround), column_(new QVBoxLayout(view_)) {
    const int around = marginOf(style);
    column_->setContentsMargins(around, around, around, around);
    column_->setSpacing(rowSpacing);
    bindToRepresentedObject();
}

Form& Form::bindTo(const Ref<Object>& object) {
    subject_ = {object, {}};
    return *this;
}

Form& Form::bindToRepresentedObject() {
    subject_ = {weakOf<Object>(controller_), QStringLiteral("representedObject.")};
    return *this;
}

FormRow& Form::append(const std::optional<QString>& label) {
    auto* row = new FormRow(subject_, label, labelWidth);
    column_->addWidget(row);
    return *row;
}

FormRow& Form::row(const QString& label, QWidget* control, const QString& key) {
    return control ? append(label).add(control, key) : append(label);
}

FormRow& Form::text(const QString& label, const QString& key, const QString& placeholder) {
    return row(label).addText(key, placeholder);
}

FormRow& Form::number(const QString& label, const QString& key, double minimum, double maximum, const QString& unit,
                      const QString& pattern) {
    return row(label).addNumber(key, minimum, maximum, pattern).addUnit(unit);
}

FormRow& Form::slider(const QString& label, const QString& key, double minimum, double maximum) {
    return row(label).addSlider(key, minimum, maximum);
}

FormRow& Form::check(const QString& title, const QString& key) {
    return row().addCheck(title, key);
}

FormRow& Form::choice(const QString& label, const QString& key, const QStringList& titles) {
    return row(label).addChoice(key, titles);
}

FormRow& Form::choiceOf(const QString& label, const QString& key, const QList<Choice>& choices) {
    return row(label).addChoiceOf(key, choices);
}

FormRow& Form::choiceFollowing(const QString& label, const QString& key, const QString& listKey,
                               const QString& titleKey, const QString& valueKey) {
    return row(label).addChoiceFollowing(key, listKey, titleKey, valueKey);
}

FormRow& Form::value(const QString& label, const QString& key) {
    auto* text = new Label;
    text->setObjectName(key);
    bindControl(text, "value", subject_.object.lock(), subject_.prefix + key);
    return row(label, text);
}

FormRow& Form::button(const QString& title, const QString& action) {
    return row().addButton(title, action);
}

FormRow& Form::note(const QString& text) {
    return row({}, wrappingLabel(text));
}

FormRow& Form::wide(QWidget* view) {
    return append(std::nullopt).add(view);
}

FormRow& Form::child(const Ref<ViewController>& child) {
    controller_->addChild(child);
    QWidget* view = child->view();
    if (dynamic_cast<FormGround*>(view)) view->layout()->setContentsMargins(0, 0, 0, 0);
    return wide(view);
}

void Form::gap() {
    column_->addSpacing(groupSpacing);
}

FormRow& Form::line() {
    auto* line = new HYThemeView(HYTheme::sharedTheme().sourceRepositoryCellColorSelected);
    line->setFixedHeight(1);
    FormRow& added = wide(line);
    added.setContentsMargins(0, groupSpacing / 2, 0, 0);
    return added;
}

FormRow& Form::section(const QString& title) {
    const bool isFirst = column_->isEmpty();
    FormRow& added = wide(new Label(title, Font::Header));
    added.setContentsMargins(0, isFirst ? 0 : groupSpacing, 0, 0);
    return added;
}

FormRow& Form::help(QWidget* button) {
    return wide(new QWidget).add(button);
}

QWidget* Form::view() {
    column_->addStretch();
    if (style_ == Style::SourceCard) fitLabels(*view_);
    if (style_ == Style::Preferences) view_->setFixedWidth(preferencesWidth);
    return view_;
}

} // namespace vela
