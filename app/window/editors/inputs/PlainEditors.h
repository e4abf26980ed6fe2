#pragma once

#include "app/window/editors/inputs/HYParameterViewController.h"

class QPlainTextEdit;

// The editors that are little more than one bound control.

namespace vela {

class HYMultilineTextEditorWindowController;

// A line of text. Each keystroke reaches the input.
class HYParameterStringViewController : public HYParameterViewController {
public:
    using HYParameterViewController::HYParameterViewController;

protected:
    QWidget* loadView() override;
    virtual bool masksText() const { return false; }
};

class HYParameterPasswordViewController : public HYParameterStringViewController {
public:
    using HYParameterStringViewController::HYParameterStringViewController;

protected:
    bool masksText() const override { return true; }
};

// Several lines of text, which can also be edited in a window of their own.
class HYParameterMultiLineViewController : public HYParameterViewController {
public:
    using HYParameterViewController::HYParameterViewController;

    // Opens the window for longer texts, of which one is open at a time. It closes when the row leaves the screen.
    void showTextEditor();
    const Ref<HYMultilineTextEditorWindowController>& textEditor() const { return textEditor_; }
    void detach() override;

protected:
    QWidget* loadView() override;
    void viewDidDisappear() override { closeTextEditor(); }

private:
    void bindText(QPlainTextEdit* text);
    void closeTextEditor();

    Ref<HYMultilineTextEditorWindowController> textEditor_;
};

// An index whose port names its values.
class HYParameterIndexViewController : public HYParameterViewController {
public:
    using HYParameterViewController::HYParameterViewController;

protected:
    QWidget* loadView() override;
};

class HYParameterColorViewController : public HYParameterViewController {
public:
    using HYParameterViewController::HYParameterViewController;

protected:
    QWidget* loadView() override;
};

} // namespace vela
