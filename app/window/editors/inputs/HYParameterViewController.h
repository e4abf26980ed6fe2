#pragma once

#include "platform/ui/Binding.h"
#include "platform/ui/ViewController.h"

class QMenu;

namespace vela {

class FormRow;
class HYProtocolRenderer;
class HYTextFieldWithContextMenu;
class HYVideoLayerSetting;
class Show;
class TextEditUndo;
class TextField;

// The input that an editor is for.
struct EditedInput {
    QString key;
    Weak<HYProtocolRenderer> renderer;
    Weak<Show> document;
    Weak<Object> representedHYObject; // the variant, source or filter; the renderer may be a copy of its own
    bool hasShortcutRecorder = true;
    std::function<void(const QString& key)> didChangeParameter;
};

// The base of the editors of one input of a composition: a row with a label, and controls that are bound to the value.
// They stay empty until the renderer has drawn once. Undo is the variant's business. Main thread.
class HYParameterViewController : public ViewController {
public:
    // The view is to be asked for while the renderer is there.
    explicit HYParameterViewController(const EditedInput& input);
    ~HYParameterViewController() override;

    const QString& key() const { return input_.key; }
    // Null after `detach`.
    Ref<HYProtocolRenderer> renderer() const { return input_.renderer.lock(); }
    // From a renderer to the value of its port.
    static QString keyPathFor(const QString& port);

    // Brings up to date what no binding follows.
    virtual void rendererDidChange() {}
    // Ends typing and all bindings, and lets go of the renderer.
    virtual void detach();

    // Appends the items that copy addresses for remote control, if what is edited has any.
    virtual void addRemoteControlItems(QMenu& menu, const QString& displayName) const;

protected:
    const EditedInput& input() const { return input_; }
    Ref<HYVideoLayerSetting> variant() const; // the renderer, if it is one
    // Of the port; and of the composition, where the key follows the prefix.
    QVariant portAttribute(const QString& name) const;
    QVariant attributeWithPrefix(const QString& prefix) const;
    QString label() const;

    // With the input's label and its menu, or with that text alone.
    FormRow* makeRow();
    static FormRow* makeRow(const QString& labelText);
    void addRemoteControlMenu(QWidget* label);
    void addRemoteControlMenu(HYTextFieldWithContextMenu* field);

    // To the editor's own input unless another is named.
    void bind(QWidget* control, const QString& aspect, const BindingOptions& options = {}, const QString& port = {});
    // Binds a control in which the user types. All that is typed until editing ends is one step of undo.
    void bindField(TextField* field, const BindingOptions& options = {}, const QString& port = {});
    TextEditUndo* groupUndoOfTyping(QWidget* control, const QString& port = {});

    // End with `detach`.
    std::vector<Token> tokens_;

private:
    void showInputAgain(TextField& field, const BindingOptions& options, const QString& port) const;

    EditedInput input_;
    QList<std::pair<QPointer<QWidget>, QString>> bindings_;
    QList<QPointer<TextEditUndo>> typing_;
};

} // namespace vela
