#include "app/core/document/ShowStartValidation.h"

#include "app/core/outputs/HYOutputDestination.h"
#include "platform/data/Bundle.h"

namespace vela {

namespace {

QString text(const char* key) {
    return Bundle::main().localizedString(QStringLiteral("ShowValidation") + key, {}, QStringLiteral("Errors"));
}

} // namespace

std::optional<ShowStartValidationError> validateShowStartFor(const QList<Ref<HYOutputDestination>>& outputs) {
    if (outputs.isEmpty())
        return ShowStartValidationError{text("ErrorTitle"), text("NoOutputDestinationAddedFailureReason"),
                                        text("NoOutputDestinationAddedErrorRecoverySuggestion")};
    QString issues;
    for (const auto& output : outputs) {
        const bool isVirtualCamera = !output->outputType();
        const bool startsWithShow = output->shouldStartOnBatchStart();
        if (!output->isVideoContentProducer() || isVirtualCamera) continue;
        if (startsWithShow && output->verifyStartConditions()) continue;
        issues += QStringLiteral("\n• \"%1\"%2")
                      .arg(output->title(),
                           text(startsWithShow ? "OutputDestinationNotProperlySetupFailureReason"
                                               : "OutputDestinationNotSelectedToStartWithShowFailureReason"));
    }
    if (issues.isEmpty()) return std::nullopt;
    return ShowStartValidationError{text("ErrorTitle"), text("OutputDestinationMultipleIssuesFailureReason") + issues,
                                    text("OutputDestinationMultipleIssuesRecoverySuggestion")};
}

} // namespace vela
