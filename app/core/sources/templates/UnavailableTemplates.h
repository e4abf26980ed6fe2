#pragma once

#include <QString>
#include <functional>

namespace vela {

// For whoever brings the driver or runtime that a source template needs: the function tells the user why it is missing
// on this machine, and answers an empty text when it is not. Added before the program starts.
bool addUnavailableReason(const QString& templateClass, std::function<QString()> reason);

QString unavailableReasonForTemplate(const QString& templateClass);

} // namespace vela
