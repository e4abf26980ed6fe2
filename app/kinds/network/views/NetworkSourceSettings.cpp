#include "app/kinds/network/views/NetworkSourceSettings.h"

#include "app/base/shell/help/HYHelpButton.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/network/NetworkSource.h"
#include "app/kinds/network/views/HYRootPresenterWindowController.h"
#include "app/kinds/network/views/HYSourceLogViewController.h"
#include "app/window/sourcelist/settings/GainRow.h"

namespace vela {

NetworkSourceSettings::NetworkSourceSettings() {
    addAction("agree:", [this](const ActionSender&) { source<NetworkSource>()->agree(); });
    addAction("showLog:", [this](const ActionSender&) { showLog(); });
}

QWidget* NetworkSourceSettings::loadView() {
    Form form(this, Form::Style::SourceCard);
    addRows(form);
    form.wide(new QWidget).addButton("Allow", "agree:").note(warning()).shownIf("needsAgreement");
    form.check("Keep active", "keepActive").toolTip("Stays connected while nothing shows it.");
    addGainRow(form, source<AudibleSource>());
    QLabel* status = wrappingLabel();
    status->setObjectName("status");
    form.wide(status).follow("status", [status](const QVariant& text) {
        status->setText(text.toString());
        status->parentWidget()->setHidden(status->text().isEmpty());
    });
    FormRow& last = form.wide(new QWidget).addButton("Show Log…", "showLog:");
    if (!helpTopic().isEmpty()) last.add(HYHelpButton::createWithHelpTopic(helpTopic()));
    return form.view();
}

void NetworkSourceSettings::showLog() {
    if (!logWindow_) {
        const auto log = make<HYSourceLogViewController>();
        log->representedObject = representedObject();
        logWindow_ = make<HYRootPresenterWindowController>();
        logWindow_->setContentController(log);
    }
    logWindow_->window()->setWindowTitle(source()->name() + " – Log");
    logWindow_->showWindow();
}

void NetworkSourceSettings::cleanUp() {
    logWindow_.reset();
    HYSourceSettingsViewController::cleanUp();
}

} // namespace vela
