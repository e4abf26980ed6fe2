#include "app/window/editors/inputs/HYParameterViewController.h"

#include "app/base/uikit/controls/fields/HYClickableTextField.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/core/layers/HYVideoLayerSetting.h"
#include "app/core/rendering/compositions/InputLabels.h"
#include "app/window/editors/inputs/InputAddresses.h"
#include "app/window/editors/inputs/TextEditUndo.h"
#include "platform/composition/Port.h"
#include "platform/threads/Log.h"
#include "platform/ui/Menu.h"

#include <QLabel>

namespace vela {

HYParameterViewController::HYParameterViewController(const EditedInput& input) : input_(input) {}

HYParameterViewController::~HYParameterViewController() = default;

QString HYParameterViewController::keyPathFor(const QString& port) {
    return QStringLiteral("patchProxyUI.") + port;
}

void HYParameterViewController::detach() {
    for (const auto& typing : std::exchange(typing_, {})) delete typing.data();
    for (const auto& [control, aspect] : std::exchange(bindings_, {}))
        if (control) unbindControl(control, aspect);
    tokens_.clear();
    input_.renderer.reset();
}

Ref<HYVideoLayerSetting> HYParameterViewController::variant() const {
    return std::dynamic_pointer_cast<HYVideoLayerSetting>(renderer());
}

QVariant HYParameterViewController::portAttribute(const QString& name) const {
    return renderer()->attributes().value(key()).toMap().value(name);
}

QVariant HYParameterViewController::attributeWithPrefix(const QString& prefix) const {
    return renderer()->attributes().value(prefix + key());
}

QString HYParameterViewController::label() const {
    const auto edited = renderer();
    return edited ? labelStringForInputKey(key(), edited->attributes()) : QString();
}

// ---- Rows and their menus

FormRow* HYParameterViewController::makeRow(const QString& labelText) {
    return new FormRow({}, labelText.isEmpty() ? labelText : labelText + u':', Form::labelWidth);
}

FormRow* HYParameterViewController::makeRow() {
    FormRow* row = makeRow(label());
    addRemoteControlMenu(row->label());
    return row;
}

void HYParameterViewController::addRemoteControlMenu(QWidget* label) {
    if (!InputAddresses(input_).exist()) return;
    label->setContextMenuPolicy(Qt::CustomContextMenu);
    QObject::connect(label, &QWidget::customContextMenuRequested, label, [weak = weakOf(this), label](QPoint place) {
        auto* menu = new Menu({}, label);
        menu->setAttribute(Qt::WA_DeleteOnClose);
        if (const auto self = weak.lock()) self->addRemoteControlItems(*menu, self->label());
        menu->isEmpty() ? menu->deleteLater() : menu->popup(label->mapToGlobal(place));
    });
}

void HYParameterViewController::addRemoteControlMenu(HYTextFieldWithContextMenu* field) {
    field->contextMenu = [weak = weakOf(this)](QMenu* menu) {
        if (const auto self = weak.lock()) self->addRemoteControlItems(*menu, self->label());
        return menu;
    };
}

void HYParameterViewController::addRemoteControlItems(QMenu& menu, const QString& displayName) const {
    const InputAddresses addresses(input_);
    if (!addresses.exist()) return;
    if (!menu.isEmpty()) menu.addSeparator();
    const QString name = displayName.isEmpty() ? QStringLiteral("Value") : u'\'' + displayName + u'\'';
    addCopyItem(menu, QStringLiteral("Copy %1s API Key").arg(name), key());
    addCopyItem(menu, QStringLiteral("Copy URL To Read %1").arg(name), addresses.readURL());
    addCopyItem(menu, QStringLiteral("Copy URL To Change %1").arg(name), addresses.changeURL(addresses.currentValue()));
}

// ---- Binding

void HYParameterViewController::bind(QWidget* control, const QString& aspect, const BindingOptions& options,
                                     const QString& port) {
    const QString& bound = port.isEmpty() ? key() : port;
    control->setObjectName(bound);
    bindings_.append({control, aspect});
    bindControl(control, aspect, renderer(), keyPathFor(bound), options);
}

TextEditUndo* HYParameterViewController::groupUndoOfTyping(QWidget* control, const QString& port) {
    typing_.removeAll(nullptr);
    return typing_.emplace_back(new TextEditUndo(control, variant(), port.isEmpty() ? key() : port));
}

void HYParameterViewController::bindField(TextField* field, const BindingOptions& options, const QString& port) {
    TextEditUndo* typing = groupUndoOfTyping(field, port);
    // The binding writes between the two.
    QObject::connect(field, options.continuous ? &TextField::valueEdited : &TextField::valueCommitted, typing,
                     &TextEditUndo::begin);
    bind(field, "value", options, port);
    QObject::connect(field, &TextField::valueCommitted, typing, [=, this] {
        typing->end();
        showInputAgain(*field, options, port.isEmpty() ? key() : port);
    });
    QObject::connect(field, &TextField::editingFinished, typing, &TextEditUndo::end); // also of what was refused
}

// The input may have taken the value otherwise than it was typed, as an index takes a fraction.
void HYParameterViewController::showInputAgain(TextField& field, const BindingOptions& options,
                                               const QString& port) const {
    const auto edited = renderer();
    if (!edited) return;
    const QVariant value = edited->valueForInputKey(port);
    if (options.transformer)
        velaLog(
            LogRendering, 3,
            QStringLiteral("-[HYCompositionParameterView control:textShouldEndEditing:] had transformer for value: %1")
                .arg(value.toString()));
    field.setObjectValue(options.transformer ? options.transformer->transform(value) : value);
}

} // namespace vela
