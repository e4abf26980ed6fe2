#pragma once

#include "platform/object/Result.h"

#include <QList>
#include <functional>

class QWidget;

namespace vela {

// Shows errors to the user: one as an alert, several in a table. From any thread; nobody waits for the user.
class HYErrorController {
public:
    static HYErrorController& sharedErrorController();

    // The window on which a document shows its sheets, or null. Asked on the main thread.
    using Window = std::function<QWidget*()>;

    // With a suppression key ("SaveAsTemplate") the user may decide never to see errors of that key again.
    void displayError(const Error& error, const QString& suppressionKey = {}, const Window& modalFor = {});
    void displayErrors(const QList<Error>& errors, const Window& modalFor = {});
};

// Keys of an error's user info: the button that Return presses, and the suppression key of an error in a list.
inline const QString HYDefaultButtonIndex = QStringLiteral("HYDefaultButtonIndex");
inline const QString HYErrorSuppressionKey = QStringLiteral("HYErrorSuppressionKey");

} // namespace vela
