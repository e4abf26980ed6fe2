#include "app/base/shell/errors/HYError.h"

namespace vela {

namespace {

QString descriptionOf(int64_t code) {
    switch (code) {
    case HYError::MultipleErrors:
        return QStringLiteral("Multiple errors have occurred.");
    case HYError::UnableToLoadSource:
        return QStringLiteral("Unable to load a source.");
    case HYError::UnableToSaveHotkey:
        return QStringLiteral("Unable to save a hotkey.");
    case HYError::RecordingNotSaved:
        return QStringLiteral("Your recording could not be saved because an unrecoverable QuickTime error occurred.");
    }
    return {};
}

QString recoverySuggestionOf(const Error& error) {
    QString text;
    if (error.code() == HYError::MultipleErrors)
        for (const Error& underlying : HYError::underlyingErrors(error))
            text += QStringLiteral("• %1\n").arg(underlying.localizedDescription());
    if (error.code() == HYError::RecordingNotSaved) {
        if (const auto underlying = error.underlyingError())
            text = QStringLiteral("The error code returned by QuickTime was %1.\n").arg(underlying->code());
        text += QStringLiteral("Please contact Nemba Software support.");
    }
    return text;
}

} // namespace

Error HYError::errorWithCode(int64_t code, QVariantMap userInfo) {
    const QString description = descriptionOf(code);
    if (description.isEmpty() || userInfo.contains(ErrorDescriptionKey)) return {HYErrorDomain, code, userInfo};
    userInfo.insert(ErrorDescriptionKey, description);
    const QString recovery = recoverySuggestionOf({HYErrorDomain, code, userInfo});
    if (!recovery.isEmpty()) userInfo.insert(ErrorRecoverySuggestionKey, recovery);
    return {HYErrorDomain, code, userInfo};
}

Error HYError::errorWithUnderlyingErrors(const QList<Error>& errors) {
    QVariantList list;
    for (const Error& error : errors) list.append(QVariant::fromValue(error));
    return errorWithCode(MultipleErrors, {{HYUnderlyingErrorsKey, list}});
}

QList<Error> HYError::underlyingErrors(const Error& error) {
    QList<Error> errors;
    if (!error.is(HYErrorDomain, MultipleErrors)) return errors;
    for (const QVariant& entry : error.userInfo().value(HYUnderlyingErrorsKey).toList())
        if (entry.canConvert<Error>()) errors.append(entry.value<Error>());
    return errors;
}

} // namespace vela
