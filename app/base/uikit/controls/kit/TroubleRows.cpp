#include "app/base/uikit/controls/kit/TroubleRows.h"

#include "app/base/uikit/controls/kit/WarningRow.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Button.h"
#include "platform/ui/MeantClicks.h"

#include <QPointer>
#include <QVBoxLayout>

namespace vela {

TroubleRows::TroubleRows(QWidget* parent) : QWidget(parent) {
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(1);
    addRow();
    hide();
}

TroubleRows::TroubleRows(const Ref<Troubles>& record, QWidget* parent) : TroubleRows(parent) {
    record_ = record;
    token_ = record->observe("shown", Initial, [self = QPointer(this)](const Change&) {
        dispatch_async_to_main_if_needed([self] {
            if (self) self->setTroubles(self->record_->shown());
        });
    });
}

TroubleRows::Row TroubleRows::addRow() {
    const Row row{new WarningRow(this), new Button};
    const auto index = rows_.size();
    row.remedy->setObjectName("remedy");
    takeDoubleClicksAsOne(*row.remedy); // the next trouble comes to its place
    row.view->addWidget(row.remedy);
    layout()->addWidget(row.view);
    connect(row.view, &WarningRow::acknowledged, this, [this, index] { record_->withdraw(shown_[index].subject); });
    connect(row.remedy, &Button::clicked, this, [this, index] {
        if (const Block mend = shown_[index].mend) mend();
    });
    rows_.append(row);
    return row;
}

void TroubleRows::setTroubles(const QList<Trouble>& troubles) {
    shown_ = troubles;
    shown_.removeIf([](const Trouble& one) { return one.weight == Trouble::Weight::Note && one.remedy.isEmpty(); });
    while (rows_.size() < shown_.size()) addRow();
    for (qsizetype index = 0; index < rows_.size(); ++index) {
        const auto& [view, remedy] = rows_[index];
        const Trouble trouble = shown_.value(index);
        const bool isError = trouble.weight == Trouble::Weight::Error;
        view->setMessage(isError ? WarningRow::Kind::Error : WarningRow::Kind::Warning, trouble.text, trouble.advice);
        view->setCanBeAcknowledged(record_ && trouble.kind != Trouble::Kind::State);
        remedy->setTitle(trouble.remedy);
        remedy->setVisible(!trouble.remedy.isEmpty());
    }
    setVisible(!shown_.isEmpty());
}

} // namespace vela
