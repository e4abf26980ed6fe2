#include "app/base/uikit/controls/kit/FormRow.h"

#include "app/base/uikit/controls/HYStyle.h"
#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Binding.h"
#include "platform/ui/Button.h"
#include "platform/ui/Images.h"
#include "platform/ui/Labels.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/TextField.h"

#include <QCheckBox>
#include <QGridLayout>
#include <QSlider>

namespace vela {

namespace {

constexpr int sliderSteps = 1000;

QVariant partOf(const QVariant& entry, const QString& key) {
    if (key.isEmpty()) return entry;
    const auto object = entry.value<Ref<Object>>();
    return object ? object->valueForKeyPath(key) : entry.toMap().value(key);
}

void fill(PopUpButton& popUp, const QList<Choice>& choices) {
    popUp.clear();
    for (const Choice& choice : choices) {
        if (choice.title.isEmpty())
            popUp.addSeparatorItem();
        else
            popUp.addItem(choice.title, choice.value);
    }
}

bool isOneLineControl(const QWidget* control) {
    return qobject_cast<const QLineEdit*>(control) || qobject_cast<const QComboBox*>(control) ||
           qobject_cast<const QAbstractButton*>(control) || qobject_cast<const QSlider*>(control);
}

} // namespace

FormRow::FormRow(const FormSubject& subject, const std::optional<QString>& label, int labelWidth)
    : subject_(subject), grid_(new QGridLayout(this)), controls_(new QHBoxLayout) {
    grid_->setContentsMargins(0, 0, 0, 0);
    grid_->setHorizontalSpacing(label ? gap : 0);
    grid_->setVerticalSpacing(3);
    grid_->setColumnStretch(1, 1);
    controls_->setSpacing(gap);
    controls_->addStretch(0); // takes what no control wants
    grid_->addLayout(controls_, 0, 1);
    if (!label) return;
    label_ = wrappingLabel(*label, Font::Text, Tone::Primary);
    label_->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    label_->setFixedWidth(labelWidth);
    if (!label->isEmpty()) label_->setMinimumHeight(controlHeight);
    grid_->addWidget(label_, 0, 0, Qt::AlignTop);
}

void FormRow::place(QWidget* control) {
    const bool isPopUp = qobject_cast<QComboBox*>(control);
    if (isOneLineControl(control) && control->minimumHeight() != control->maximumHeight())
        control->setFixedHeight(controlHeight);
    if (isPopUp && !control->minimumWidth()) control->setMinimumWidth(numberWidth); // a long title widens no column
    const bool isFixed = control->minimumWidth() == control->maximumWidth();
    // A button is as wide as its title, unless it waives that.
    const auto needed = qobject_cast<QAbstractButton*>(control) ? QSizePolicy::IgnoreFlag : QSizePolicy::GrowFlag;
    const bool grows = !isFixed && (control->sizePolicy().horizontalPolicy() & needed);
    controls_->insertWidget(controls_->count() - 1, control, grows ? 1 : 0);
    if (label_ && control->accessibleName().isEmpty() && !qobject_cast<QAbstractButton*>(control))
        control->setAccessibleName(label_->text());
    if (auto* field = qobject_cast<TextField*>(control))
        connect(field, &TextField::refused, this, [this, shown = QString()](const QString& reason) mutable {
            if (!reason.isEmpty() || error() == breakable(shown)) setError(reason);
            shown = reason;
        });
    if (!first_) first_ = control;
    last_ = control;
}

void FormRow::bind(QWidget* control, const QString& aspect, const QString& key, BindingOptions options) {
    control->setObjectName(key);
    options.validates = true;
    options.onValidated = [this, wasRefused = std::make_shared<bool>()](const QString& reason) {
        // An error that the object tells by itself stays.
        if (std::exchange(*wasRefused, !reason.isEmpty()) || !reason.isEmpty()) setError(reason);
    };
    bindControl(control, aspect, subject_.object.lock(), subject_.prefix + key, options);
}

FormRow& FormRow::add(QWidget* control, const QString& key) {
    place(control);
    if (!key.isEmpty()) bind(control, "value", key, {.continuous = false});
    return *this;
}

FormRow& FormRow::addText(const QString& key, const QString& placeholder) {
    auto* field = new TextField;
    field->setPlaceholderText(placeholder);
    return add(field, key);
}

FormRow& FormRow::addNumber(const QString& key, double minimum, double maximum, const QString& pattern) {
    const auto formatter = std::make_shared<NumberFormatter>(pattern);
    auto* field = new TextField;
    field->setFormatter(formatter);
    field->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    field->setFixedWidth(numberWidth);
    place(field);
    bind(field, "value", key, {.continuous = false, .refusal = [=](const QVariant& value) {
                                   if (value.toDouble() >= minimum && value.toDouble() <= maximum) return QString();
                                   const QString least = formatter->stringForValue(minimum);
                                   if (std::isinf(maximum)) return "Must be at least " + least + ".";
                                   return "Must be between " + least + " and " + formatter->stringForValue(maximum) +
                                          ".";
                               }});
    return *this;
}

FormRow& FormRow::addSlider(const QString& key, double minimum, double maximum) {
    auto* slider = new QSlider(Qt::Horizontal);
    slider->setRange(0, sliderSteps);
    slider->setSingleStep(sliderSteps / 100);
    slider->setPageStep(sliderSteps / 10);
    place(slider);
    const double step = (maximum - minimum) / sliderSteps;
    ValueTransformer steps;
    steps.transform = [=](const QVariant& value) { return QVariant(qRound((value.toDouble() - minimum) / step)); };
    steps.reverse = [=](const QVariant& position) { return QVariant(minimum + position.toInt() * step); };
    bind(slider, "value", key, {.transformer = steps});
    return *this;
}

FormRow& FormRow::addCheck(const QString& title, const QString& key) {
    return add(new QCheckBox(title), key);
}

FormRow& FormRow::addChoice(const QString& key, const QStringList& titles) {
    QList<Choice> choices;
    for (const QString& title : titles) choices.append({title, int(choices.size())});
    return addChoiceOf(key, choices);
}

FormRow& FormRow::addChoiceOf(const QString& key, const QList<Choice>& choices) {
    auto* popUp = new PopUpButton;
    fill(*popUp, choices);
    place(popUp);
    bind(popUp, "selectedObject", key, {});
    return *this;
}

FormRow& FormRow::addChoiceFollowing(const QString& key, const QString& listKey, const QString& titleKey,
                                     const QString& valueKey) {
    auto* popUp = new PopUpButton;
    place(popUp);
    return follow(listKey, [=, this](const QVariant& list) {
        QList<Choice> choices;
        for (const QVariant& entry : list.toList())
            choices.append({partOf(entry, titleKey).toString(), partOf(entry, valueKey)});
        fill(*popUp, choices);
        bind(popUp, "selectedObject", key, {}); // selects anew
    });
}

FormRow& FormRow::addButton(const QString& title, const QString& action) {
    auto* button = new Button(title, action);
    button->setObjectName(action);
    return add(button);
}

FormRow& FormRow::addLabel(const QString& text) {
    auto* label = new Label(text);
    label->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    if (label_) label->setFixedWidth(label_->maximumWidth());
    controls_->insertWidget(controls_->count() - 1, label);
    return *this;
}

FormRow& FormRow::addUnit(const QString& text) {
    if (!text.isEmpty()) controls_->insertWidget(controls_->count() - 1, new Label(text, Font::Text, Tone::Secondary));
    return *this;
}

FormRow& FormRow::follow(const QString& key, std::function<void(const QVariant&)> handler) {
    const auto object = subject_.object.lock();
    if (!object) return *this;
    const auto tell = [row = QPointer<FormRow>(this), path = subject_.prefix + key, handler = std::move(handler)] {
        // Silenced, it only waits for its end, and the controller that the handler may belong to has gone.
        const auto object = row && !row->signalsBlocked() ? row->subject_.object.lock() : nullptr;
        if (object) handler(object->valueForKeyPath(path));
    };
    tokens_.push_back(object->observe(subject_.prefix + key, Initial,
                                      [tell](const Change&) { dispatch_async_to_main_if_needed(tell); }));
    return *this;
}

FormRow& FormRow::followFlag(const QString& key, std::function<void(bool)> handler) {
    const bool isOpposite = key.startsWith(u'!');
    return follow(key.mid(isOpposite), [isOpposite, handler = std::move(handler)](const QVariant& value) {
        handler((value.toBool() || value.value<Ref<Object>>()) != isOpposite);
    });
}

FormRow& FormRow::shownIf(const QString& key) {
    return followFlag(key, [this](bool isShown) { setVisible(isShown); });
}

FormRow& FormRow::enabledIf(const QString& key) {
    return followFlag(key, [this](bool isEnabled) { setEnabled(isEnabled); });
}

FormRow& FormRow::toolTip(const QString& text) {
    setToolTip(text);
    return *this;
}

FormRow& FormRow::note(const QString& text) {
    if (!note_) {
        note_ = wrappingLabel();
        grid_->addWidget(note_, 2, 1);
    }
    note_->setText(breakable(text));
    showNoteOrError();
    return *this;
}

FormRow& FormRow::noteFrom(const QString& key) {
    note({});
    note_->setObjectName(key);
    return follow(key, [this](const QVariant& text) { note(text.toString()); });
}

FormRow& FormRow::errorFrom(const QString& key) {
    return follow(key, [this](const QVariant& value) {
        const auto error = value.value<Error>();
        setError(error ? error.localizedDescription() : value.toString());
    });
}

FormRow& FormRow::setError(const QString& text) {
    if (!error_ && text.isEmpty()) return *this;
    if (!error_) {
        error_ = new QWidget;
        auto* icon = new QLabel;
        const QIcon sign = imageNamed("Warning", {12, 12}, themeFor(this).liveStateLiveColor);
        icon->setPixmap(sign.pixmap({12, 12}, devicePixelRatio()));
        icon->setContentsMargins(0, 1, 0, 0);
        errorText_ = wrappingLabel({}, Font::Note, Tone::Error);
        errorText_->setObjectName("error");
        auto* line = new QHBoxLayout(error_);
        line->setContentsMargins(0, 0, 0, 0);
        line->setSpacing(5);
        line->addWidget(icon, 0, Qt::AlignTop);
        line->addWidget(errorText_, 1);
        grid_->addWidget(error_, 1, 1);
    }
    errorText_->setText(breakable(text));
    if (first_) {
        first_->setProperty(HYStyle::hasErrorProperty, !text.isEmpty());
        first_->update();
    }
    showNoteOrError();
    return *this;
}

QString FormRow::error() const {
    return errorText_ ? errorText_->text() : QString();
}

void FormRow::showNoteOrError() {
    if (error_) error_->setVisible(!error().isEmpty());
    if (note_) note_->setVisible(!note_->text().isEmpty());
}

} // namespace vela
