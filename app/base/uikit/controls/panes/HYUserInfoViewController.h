#pragma once

#include "platform/ui/ViewController.h"
#include "platform/ui/WindowController.h"

#include <QUrl>

class QPlainTextEdit;

namespace vela {

// The text of an info button's popover, with a button for help if there is any.
class HYUserInfoViewController : public ViewController {
public:
    QString labelString;
    QUrl helpURL;      // opened only when it is a web page
    QString helpTopic; // without an address

    void openHelp();

protected:
    QWidget* loadView() override;
};

// Edits a text of several lines; each keystroke reaches the object.
class HYMultilineTextEditorWindowController : public WindowController {
public:
    HYMultilineTextEditorWindowController(const Ref<Object>& object, const QString& keyPath,
                                          const QString& windowTitle = {});
    QPlainTextEdit* textView = nullptr;

protected:
    QWidget* loadWindow() override;

private:
    const Weak<Object> object_;
    const QString keyPath_, title_;
};

} // namespace vela
