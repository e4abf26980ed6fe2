#include "app/window/templates/views/HYSaveAsTemplateController.h"

#include "app/base/shell/MenuEntries.h"
#include "app/base/shell/errors/HYError.h"
#include "app/base/shell/errors/HYErrorController.h"
#include "app/base/uikit/controls/kit/DefaultButton.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/core/document/HYDocument.h"
#include "app/core/document/ShowCommands.h"
#include "app/core/document/ShowQuestions.h"
#include "app/window/templates/HYDocumentTemplateManager.h"
#include "app/window/templates/TemplateFiles.h"
#include "platform/data/Bundle.h"
#include "platform/data/FileLooks.h"
#include "platform/threads/Log.h"
#include "platform/ui/Alert.h"
#include "platform/ui/TextField.h"

#include <QFileInfo>
#include <QLayout>

namespace vela {

namespace {

Error templateExistsError(const QUrl& url, const QString& name) {
    constexpr int code = 7;
    const auto text = [](const char* key) {
        return Bundle::main().localizedString(QStringLiteral("TemplateAlreadyExists") + key, {}, "Errors");
    };
    return Error(HYErrorDomain, code,
                 {{ErrorDescriptionKey, text("Description").arg(name)},
                  {ErrorFailureReasonKey, text("FailureReason")},
                  {ErrorRecoverySuggestionKey, text("RecoverySuggestion")},
                  {ErrorRecoveryOptionsKey, QStringList{text("RecoveryOptionReplace"), text("RecoveryOptionCancel")}},
                  {ErrorFilePathKey, url},
                  {ErrorUnderlyingKey, QVariant::fromValue(posixError(EEXIST))}});
}

HYDocument* documentInFront() {
    return dynamic_cast<HYDocument*>(Actions::target("saveDocument:"));
}

const bool added = addMenuEntry(
    {"File", 804, "Save as Template…", "saveAsTemplate:"},
    [](const ActionSender&) {
        if (HYDocument* document = documentInFront())
            HYSaveAsTemplateController::saveAsTemplate(refOf(document), document->questions().window());
    },
    [](MenuItem&) { return documentInFront() != nullptr; });

} // namespace

void HYSaveAsTemplateController::saveAsTemplate(const Ref<HYDocument>& document, QWidget* window) {
    document->commands()->finalizeUserInput();
    const auto sheet = make<HYSaveAsTemplateController>();
    sheet->beginSheet(window, [sheet, weak = Weak<HYDocument>(document), on = QPointer<QWidget>(window)](int response) {
        const auto document = weak.lock();
        if (!document || response != SheetAccepted) return;
        document->saveAsTemplate(sheet->fileURL(), sheet->templateDescription(), [on](const Result<void>& saved) {
            if (!saved)
                HYErrorController::sharedErrorController().displayError(saved.error(), {}, [on] { return on.data(); });
        });
    });
}

QUrl HYSaveAsTemplateController::fileURL() const {
    return QUrl::fromLocalFile(HYDocumentTemplateManager::userTemplateURL().toLocalFile() + '/' + templateName() + '.' +
                               TemplateExtension);
}

QWidget* HYSaveAsTemplateController::loadWindow() {
    addAction("ok:", [this](auto&) { ok(); });
    addAction("cancel:", [this](auto&) { endSheet(SheetCancelled); });

    Form form(nullptr, Form::Style::Preferences);
    form.bindTo(refOf(this));
    nameRow_ = &form.text("Name:", "templateName");
    form.text("Description:", "templateDescription");
    form.gap();
    form.wide(new QWidget).addButton("Cancel", "cancel:").add(defaultButton("Save", "ok:"));
    QWidget* window = form.view();
    window->setWindowTitle("Save as Template");
    for (auto* button : window->findChildren<Button*>()) button->setMinimumWidth(FormRow::numberWidth);
    for (auto* field : window->findChildren<TextField*>())
        field->onCommand = [this](TextField::Command command) {
            if (command == TextField::Command::Return) return perform("ok:", {});
            return command == TextField::Command::Escape && perform("cancel:", {});
        };
    nameRow_->control()->setFocus();
    window->resize(window->width(), window->heightForWidth(window->width()));
    return window;
}

void HYSaveAsTemplateController::ok() {
    const auto self = refOf(this); // it goes with the sheet
    for (auto* field : window()->findChildren<TextField*>()) setValueForKey(field->objectName(), field->text());
    if (const Error refusal = checkTemplateName(templateName())) return refuse(refusal.localizedDescription());
    const QString path = fileURL().toLocalFile();
    const auto isTaken = lookAtFile(path, briefPatience, [path] { return QFileInfo::exists(path); });
    if (!isTaken) return refuse("Its disk doesn't answer.");
    nameRow_->setError({});
    *isTaken ? replace() : endSheet(SheetAccepted);
}

void HYSaveAsTemplateController::refuse(const QString& reason) {
    nameRow_->setError(reason).control()->setFocus();
    window()->resize(window()->width(), window()->heightForWidth(window()->width()));
}

void HYSaveAsTemplateController::replace() {
    const Error error = templateExistsError(fileURL(), templateName());
    Alert alert = Alert::forError(error);
    alert.setDefaultButtonIndex(1, -1);
    alert.show([weak = weakOf(this), error](int answer) {
        logMessage(QStringLiteral("attempting recovery of %1, user pressed %2")
                       .arg(error.localizedDescription(), QString::number(answer)));
        const auto self = weak.lock();
        if (self && answer == Alert::FirstButton) self->endSheet(SheetAccepted);
    });
}

} // namespace vela
