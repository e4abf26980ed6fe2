#pragma once

#include "platform/object/Result.h"

#include <QList>

namespace vela {

// The domain of the application's own errors, equal to its bundle identifier.
inline const QString HYErrorDomain = QStringLiteral("com.nemba.velaCast");
// User-info key of the errors that an error of code 0 stands for.
inline const QString HYUnderlyingErrorsKey = QStringLiteral("HYUnderlyingErrors");

// Makes errors of the application's domain, with the texts that belong to their code. Texts that the user info brings
// along stay.
class HYError {
public:
    enum Code { MultipleErrors = 0, UnableToLoadSource = 4, UnableToSaveHotkey = 9, RecordingNotSaved = 19 };

    static Error errorWithCode(int64_t code, QVariantMap userInfo = {});
    // An error that stands for several.
    static Error errorWithUnderlyingErrors(const QList<Error>& errors); // only tests call it
    // The errors that this one stands for; none unless it is of the application's domain and code 0.
    static QList<Error> underlyingErrors(const Error& error);
};

} // namespace vela
