#pragma once

#include "platform/object/Object.h"
#include "platform/ui/ValueTransformer.h"

#include <QMetaObject>

class QWidget;

namespace vela {

// Where the items of a pop-up keep their tag and the object that they stand for.
enum PopUpRole { PopUpTagRole = 0x100, PopUpObjectRole = 0x101 }; // Qt::UserRole and the next

struct BindingOptions {
    QString transformerName;
    std::optional<ValueTransformer> transformer;
    QVariant nullValue;     // shown when there is no value
    bool continuous = true; // text is written at each keystroke, a slider while it moves
    bool validates = false; // the object may refuse or better a value before it is set
    // With `validates`: why the control itself refuses a value, asked first; an empty text lets it pass.
    std::function<QString(const QVariant&)> refusal;
    // With `validates`: hears at each write why the value was refused, or an empty text.
    std::function<void(const QString&)> onValidated;
};

// Keeps a control's aspect in step with the value at the key path, both ways. Ends with the control, the object,
// `unbindControl` or another binding of the same aspect.
//
// Aspects: "value" (text, check box, pop-up title, slider, spin box, date, own controls), "selectedTag",
// "selectedObject", "selectedIndex", "enabled", "hidden", "toolTip", "title", "textColor", "fontName", "image".
// A step of the path that is absent shows an empty, disabled control.
void bindControl(QWidget* control, const QString& aspect, const Ref<Object>& object, const QString& keyPath,
                 const BindingOptions& options = {});
void unbindControl(QWidget* control, const QString& aspect);

struct BindingInfo {
    Ref<Object> observedObject;
    QString observedKeyPath;
    BindingOptions options;
};
std::optional<BindingInfo> infoForBinding(const QWidget* control, const QString& aspect); // only tests call it

// How an aspect of a kind of control is shown, read and heard. Own controls add theirs: the most derived class that has
// the aspect counts.
struct BindableAspect {
    std::function<void(QWidget*, const QVariant&)> show;
    std::function<QVariant(QWidget*)> read; // empty: one way only
    // Tells of the user's changes, until the connection ends.
    std::function<QMetaObject::Connection(QWidget*, bool continuous, std::function<void()> changed)> listen;
};
void addBindableAspect(const QMetaObject& controlClass, const QString& aspect, BindableAspect how);

} // namespace vela
