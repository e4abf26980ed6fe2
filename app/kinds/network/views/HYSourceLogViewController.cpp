#include "app/kinds/network/views/HYSourceLogViewController.h"

#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/network/NetworkSource.h"
#include "platform/object/NotificationCenter.h"

#include <QListWidget>
#include <QVBoxLayout>

namespace vela {

void HYSourceLogViewController::setup() {
    const auto addLogAction = [this](const QString& name, void (HYSourceLogging::*operation)()) {
        addAction(name, [this, operation](const ActionSender&) {
            if (const auto source = std::dynamic_pointer_cast<HYSourceLogging>(representedObject()))
                (*source.*operation)();
        });
    };
    addLogAction("clearLog:", &HYSourceLogging::clearLog);
    addLogAction("saveLog:", &HYSourceLogging::saveLog);
    logObserver_ = NotificationCenter::shared().observe(HYSourceLogDidChangeNotification, [this](const Notification&) {
        if (isVisible()) update();
    });
}

QWidget* HYSourceLogViewController::loadView() {
    tableView_ = new QListWidget;
    tableView_->setObjectName("tableView");
    tableView_->setFont(themeFont(Font::Note));
    tableView_->setFrameShape(QFrame::NoFrame);
    tableView_->setUniformItemSizes(true);
    Form form(this);
    form.bindTo(refOf(this))
        .wide(new QWidget)
        .addCheck("Follow the newest line", "doAutoscrolling")
        .addButton("Clear", "clearLog:")
        .addButton("Save…", "saveLog:");
    auto* view = new QWidget;
    auto* column = new QVBoxLayout(view);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->addWidget(tableView_, 1);
    column->addWidget(form.view());
    return view;
}

// Lines come at the end and go at the beginning; those between stay, with the user's place among them.
void HYSourceLogViewController::update() {
    const auto source = std::dynamic_pointer_cast<HYSourceLogging>(representedObject());
    const QStringList lines = source ? source->logMessages() : QStringList();
    const auto beginsLines = [&] {
        for (int row = 0; row < tableView_->count(); ++row)
            if (row >= lines.size() || tableView_->item(row)->text() != lines[row]) return false;
        return true;
    };
    while (!beginsLines()) delete tableView_->takeItem(0);
    tableView_->addItems(lines.mid(tableView_->count()));
    if (doAutoscrolling() && tableView_->count() > 1) tableView_->scrollToBottom();
}

} // namespace vela
