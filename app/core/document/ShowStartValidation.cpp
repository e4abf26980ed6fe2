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
                                                             NamedTroubles isWrong, bool knowsChoice) {
    QString absent, wrong;
    bool isOfChoice = false;
    const QStringList titles = titlesApart(outputs);
    for (qsizetype index = 0; index < outputs.size(); ++index) {
        const auto& output = outputs[index];
        const bool startsWithShow = output->shouldStartOnBatchStart(), isRunning = output->isActive();
        const bool isProducer = output->isVideoContentProducer() && output->outputType(); // no virtual camera
        const bool willRun = isRunning || (startsWithShow && output->verifyStartConditions());
        Trouble missing = startsWithShow && !willRun ? output->settings->missing() : Trouble();
        if (missing.text == HYOutputDestinationSettings::notSetUp) missing = output->troubles->gravest();
        if (isProducer && !willRun && !startsWithShow && knowsChoice) continue;
        if (isProducer && !willRun) {
            isOfChoice |= !startsWithShow;
            absent += QStringLiteral("\n• \"%1\"%2")
                          .arg(titles[index],
                               text(startsWithShow ? "OutputDestinationNotProperlySetupFailureReason"
                                                   : "OutputDestinationNotSelectedToStartWithShowFailureReason"));
            if (!missing.text.isEmpty() && missing.text != HYOutputDestinationSettings::notSetUp)
                absent += ' ' + missing.text;
        } else if (!willRun) {
            if (!missing.text.isEmpty()) isWrong.add(titles[index], missing);
        } else {
            for (const Trouble& trouble : output->troubles->shown()) {
                const bool isPast = trouble.kind == Trouble::Kind::Event && !isRunning; // it starts anew
                const bool isMeant = trouble.text == output->kind().runsOnText; // it ran on after the show before
                if (!isPast && !isMeant && trouble.weight != Trouble::Weight::Note) isWrong.add(titles[index], trouble);
            }
        }
    }
    for (const NamedTrouble& one : std::as_const(isWrong)) {
        wrong += QStringLiteral("\n• ") + one.text();
        if (!one.trouble.advice.isEmpty()) wrong += (one.trouble.text.endsWith(u'.') ? " " : ". ") + one.trouble.advice;
    }
    const QString alsoWrong = wrong.isEmpty() ? wrong : "\n\n" + text("TroublesFailureReason") + wrong;
    if (outputs.isEmpty() && !knowsChoice)
        return ShowStartValidationError{text("ErrorTitle"), text("NoOutputDestinationAddedFailureReason") + alsoWrong,
                                        text("NoOutputDestinationAddedErrorRecoverySuggestion"), true};
    if (absent.isEmpty() && wrong.isEmpty()) return std::nullopt;
    if (absent.isEmpty())
        return ShowStartValidationError{text("TroublesErrorTitle"), text("TroublesFailureReason") + wrong,
                                        text("TroublesErrorRecoverySuggestion")};
    return ShowStartValidationError{text("ErrorTitle"),
                                    text("OutputDestinationMultipleIssuesFailureReason") + absent + alsoWrong,
                                    text("OutputDestinationMultipleIssuesRecoverySuggestion"), isOfChoice};
}

} // namespace vela
