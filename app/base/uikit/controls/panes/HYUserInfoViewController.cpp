#include "app/base/uikit/controls/panes/HYUserInfoViewController.h"

#include "app/base/shell/help/HYHelpManager.h"
#include "app/base/uikit/controls/buttons/HYThemeButton.h"
#include "platform/ui/Binding.h"
#include "platform/ui/Images.h"

#include <QLabel>
#include <QPlainTextEdit>
#include <QVBoxLayout>

namespace vela {

QWidget* HYUserInfoViewController::loadView() {
    auto* view = new QWidget;
    auto* column = new QVBoxLayout(view);
    column->setContentsMargins(16, 14, 16, 14);
    auto* label =
        new QLabel(labelString.isEmpty() ? QStringLiteral("Sorry, there is no description available.") : labelString);
    label->setTextFormat(Qt::PlainText);
    label->setWordWrap(true);
    label->setFixedWidth(280);
    column->addWidget(label);
    if (helpURL.isEmpty() && !HYHelpManager::sharedManager().hasHelpForTopic(helpTopic)) return view;
    auto* help = new HYThemeButton(imageNamed("Help"));
    help->setBordered(false);
    help->setToolTip(QObject::tr("Open the online help"));
    QObject::connect(help, &QAbstractButton::clicked, view, [this] { openHelp(); });
    column->addWidget(help, 0, Qt::AlignRight);
    return view;
}

void HYUserInfoViewController::openHelp() {
    helpURL.isEmpty() ? HYHelpManager::sharedManager().openOnlineHelpForTopic(helpTopic)
                      : HYHelpManager::openPage(helpURL);
}

HYMultilineTextEditorWindowController::HYMultilineTextEditorWindowController(const Ref<Object>& object,
                                                                             const QString& keyPath,
                                                                             const QString& windowTitle)
    : object_(object), keyPath_(keyPath), title_(windowTitle) {}

QWidget* HYMultilineTextEditorWindowController::loadWindow() {
    auto* window = new QWidget;
    window->setWindowTitle(title_);
    window->resize(420, 260);
    auto* column = new QVBoxLayout(window);
    column->setContentsMargins(0, 0, 0, 0);
    textView = new QPlainTextEdit;
    textView->setFrameShape(QFrame::NoFrame);
    textView->document()->setDocumentMargin(10);
    column->addWidget(textView);
    bindControl(textView, "value", object_.lock(), keyPath_);
    return window;
}

} // namespace vela
