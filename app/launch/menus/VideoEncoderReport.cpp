#include "app/base/shell/MenuEntries.h"
#include "libs/cardencoder/CheckedCards.h"
#include "libs/foundation/NMSystemProfiler.h"
#include "libs/networking/NMFeedParameterController.h"
#include "platform/media/Codecs.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Desktop.h"

#include <QPlainTextEdit>
#include <thread>

namespace vela {

namespace {

QString textOfCode(uint32_t code) {
    const char letters[] = {char(code >> 24), char(code >> 16), char(code >> 8), char(code)};
    return QString::fromLatin1(letters, 4);
}

QString reportText() {
    const QVariantList profile = NMSystemProfiler::generateSystemProfileArray();
    const QVariantMap hardware = NMFeedParameterController::dictFromArray(profile, "_dataType", "SPHardwareDataType");
    const QString model = hardware.value("_items").toList().value(0).toMap().value("machine_model").toString();
    QStringList encoders;
    for (uint32_t codec : installedVideoEncoders()) encoders.append(textOfCode(codec));
    return QStringLiteral("Hardware: %1\nCPU Cores: %2\nVideo Encoder List:\n%3")
        .arg(model.isEmpty() ? "Unknown Hardware" : model)
        .arg(std::thread::hardware_concurrency())
        .arg((encoders + reportOnCards()).join('\n'));
}

void showAvailableVideoEncoder() {
    const QString report = reportText();
    auto* text = new QPlainTextEdit(report);
    text->setReadOnly(true);
    text->setFixedSize(500, 200);
    Alert alert("This is the list of available video encoders reported by the system:", {},
                {"OK", "Copy To Pasteboard"});
    alert.style = Alert::Informational;
    alert.cancelButton = 0;
    alert.accessoryView = text;
    alert.show([report](int answer) {
        if (answer == Alert::SecondButton) copyToClipboard(report);
    });
}

const bool added = addMenuEntry({"Debug", 30, "Show Available Video Encoders", "showAvailableVideoEncoder:"},
                                [](const ActionSender&) { showAvailableVideoEncoder(); });

} // namespace

} // namespace vela
