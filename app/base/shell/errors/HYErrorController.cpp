#include "app/base/shell/errors/HYErrorController.h"

#include "app/base/shell/errors/HYError.h"
#include "app/base/shell/errors/HYErrorsTable.h"
#include "platform/data/Bundle.h"
#include "platform/data/UserDefaults.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Alert.h"

namespace vela {

namespace {

// On the document's window when it has one, else as a window of its own.
void show(Alert& alert, const QString& suppressionKey, const HYErrorController::Window& modalFor) {
    const QString setting = QStringLiteral("HYErrorSuppress%1").arg(suppressionKey);
    alert.showsSuppressionButton = !suppressionKey.isEmpty();
    if (alert.showsSuppressionButton && UserDefaults::standard().boolValue(setting)) return;
    auto remember = [setting](bool isSuppressed) {
        if (isSuppressed) UserDefaults::standard().setValue(setting, true);
    };
    alert.beginSheet(modalFor ? modalFor() : nullptr, [remember](int, bool isSuppressed) { remember(isSuppressed); });
}

} // namespace

HYErrorController& HYErrorController::sharedErrorController() {
    static HYErrorController controller;
    return controller;
}

void HYErrorController::displayError(const Error& error, const QString& suppressionKey, const Window& modalFor) {
    if (!error) return;
    if (!isMainThread()) return Queue::main().async([=, this] { displayError(error, suppressionKey, modalFor); });
    const QList<Error> underlying = HYError::underlyingErrors(error);
    if (!underlying.isEmpty()) return displayErrors(underlying, modalFor);
    Alert alert = Alert::forError(error);
    const QVariant defaultButton = error.userInfo().value(HYDefaultButtonIndex);
    if (defaultButton.isValid()) alert.setDefaultButtonIndex(defaultButton.toInt(), -1);
    show(alert, suppressionKey, modalFor);
}

void HYErrorController::displayErrors(const QList<Error>& errors, const Window& modalFor) {
    if (errors.isEmpty()) return;
    if (!isMainThread()) return Queue::main().async([=, this] { displayErrors(errors, modalFor); });
    if (errors.size() == 1) {
        Alert alert = Alert::forError(errors[0]);
        return show(alert, errors[0].userInfo().value(HYErrorSuppressionKey).toString(), modalFor);
    }
    const Bundle& bundle = Bundle::main();
    Alert alert(bundle.localizedString("MultipleErrorsTitle", "Several problems occurred."),
                bundle.localizedString("MultipleErrorsSummary", "These are the messages:"));
    alert.accessoryView = makeErrorsTable(errors);
    show(alert, {}, modalFor);
}

} // namespace vela
