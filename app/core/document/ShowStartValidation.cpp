#include "app/core/document/ShowStartValidation.h"

#include "app/core/outputs/HYOutputDestination.h"
#include "platform/data/Bundle.h"

namespace vela {

namespace {

QString text(const char* key) {
    return Bundle::main().localizedString(QStringLiteral("ShowValidation") + key, {}, QStringLiteral("Errors"));
}

} // namespace

std::optional<ShowStartValidationError> validateShowStartFor(const QList<Ref<HYOutputDestination>>& outputs,
                                                             const QList<NamedTrouble>& others) {
    if (outputs.isEmpty())
        return ShowStartValidationError{text("ErrorTitle"), text("NoOutputDestinationAddedFailureReason"),
                                        text("NoOutputDestinationAddedErrorRecoverySuggestion")};
    QString absent, wrong;
    const auto addWrong = [&](const NamedTrouble& one) { wrong += QStringLiteral("\n• ") + one.text(); };
    for (const auto& output : outputs) {
        const bool startsWithShow = output->shouldStartOnBatchStart(), isRunning = output->isActive();
        const bool isProducer = output->isVideoContentProducer() && output->outputType(); // no virtual camera
        const bool willRun = isRunning || (startsWithShow && output->verifyStartConditions());
        if (isProducer && !willRun) {
            absent += QStringLiteral("\n• \"%1\"%2")
                          .arg(output->title(),
                               text(startsWithShow ? "OutputDestinationNotProperlySetupFailureReason"
                                                   : "OutputDestinationNotSelectedToStartWithShowFailureReason"));
            QString missing = startsWithShow ? output->settings->missing().text : QString();
            if (missing == HYOutputDestinationSettings::notSetUp) missing = output->troubles->gravest().text;
            if (!missing.isEmpty() && missing != HYOutputDestinationSettings::notSetUp) absent += ' ' + missing;
        } else if (isRunning || startsWithShow) {
            for (const Trouble& trouble : output->troubles->shown()) {
                const bool isPast = trouble.kind == Trouble::Kind::Event && !isRunning; // it starts anew
                if (!isPast && trouble.weight != Trouble::Weight::Note) addWrong({output->title(), trouble});
            }
        }
    }
    for (const NamedTrouble& one : others) addWrong(one);
    if (absent.isEmpty() && wrong.isEmpty()) return std::nullopt;
    if (!absent.isEmpty()) absent.prepend(text("OutputDestinationMultipleIssuesFailureReason"));
    if (!wrong.isEmpty()) wrong.prepend((absent.isEmpty() ? "" : "\n\n") + text("TroublesFailureReason"));
    return ShowStartValidationError{text(absent.isEmpty() ? "TroublesErrorTitle" : "ErrorTitle"), absent + wrong,
                                    text("OutputDestinationMultipleIssuesRecoverySuggestion")};
}

} // namespace vela
