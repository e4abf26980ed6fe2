#include "app/kinds/calls/views/CallRows.h"

#include "app/base/files/HYMovieUtilities.h"
#include "app/base/uikit/controls/fields/HYObfuscatingTextField.h"
#include "app/base/uikit/controls/kit/FigureLabel.h"
#include "app/kinds/calls/PartnerCall.h"
#include "platform/ui/Desktop.h"

namespace vela {

void copyLink(const Object& idHolder) {
    copyToClipboard(idHolder.valueForKeyPath("call.link").toString());
}

void renewLink(Object& idHolder) {
    idHolder.setValueForKey("callID", QString(""));
}

void addLinkRows(Form& form) {
    form.row("Call ID:", new HYObfuscatingTextField, "callID");
    FormRow& buttons = form.wide(new QWidget).addButton("Copy Link", "copyLink:");
    QWidget* copy = buttons.control();
    copy->setToolTip("The address that the partner opens in a browser.");
    buttons.follow("call.link", [copy](const QVariant& link) { copy->setEnabled(!link.toString().isEmpty()); });
    buttons.addButton("New Link", "renewLink:")
        .control()
        ->setToolTip("Ends the call. The old link then leads nowhere.");
}

void addCallStatus(Form& form) {
    QLabel* status = wrappingLabel();
    status->setObjectName("status");
    form.wide(status)
        .follow("call.status", [status](const QVariant& text) { status->setText(text.toString()); })
        .shownIf("!call.hasProblem"); // which stands at the top
}

void addCallFigures(Form& form) {
    auto* grid = new FigureGrid;
    QList<FigureLabel*> labels;
    for (const char* caption : {"Received", "Sent", "Picture", "Frame Rate", "Round Trip", "Lost Packets"})
        labels.append(grid->add(caption));
    form.wide(grid).follow("call.statistics", [labels](const QVariant& value) {
        const auto now = value.value<CallStatistics>();
        if (now == CallStatistics()) {
            for (FigureLabel* label : labels) label->setText(QStringLiteral("–"));
            return;
        }
        const HYMovieUtilities& formats = HYMovieUtilities::sharedUtilities();
        const QStringList texts{formats.displayValueForBitrate(now.receivedBitRate),
                                formats.displayValueForBitrate(now.sentBitRate),
                                QStringLiteral("%1×%2").arg(now.pictureSize.width()).arg(now.pictureSize.height()),
                                QStringLiteral("%1 fps").arg(qRound(now.frameRate)),
                                QStringLiteral("%1 ms").arg(qRound(now.roundTripTime * 1000)),
                                QString::number(now.lostPackets)};
        for (qsizetype index = 0; index < texts.size(); ++index) labels[index]->setText(texts[index]);
    });
}

} // namespace vela
