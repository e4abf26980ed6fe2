#include "app/core/outputs/HYOutputDestinationError.h"

namespace vela {

Error HYOutputDestinationError::errorWithCode(int code) {
    static const QHash<int, QString> descriptions{{Unknown, "Unknown error"},
                                                  {AlreadyActive, "Already active."},
                                                  {NoURL, "No RMTP URL provided."},
                                                  {FailedToCreateWriter, "Failed to create writer."},
                                                  {DelegateAssertion, "Delegate assertion occurred."},
                                                  {NotActive, "Not currently active."},
                                                  {Locked, "Cannot change live state because it is currently locked."},
                                                  {NotAvailable, "Not available."},
                                                  {DeviceUnavailable, "Output device unavailable."}};
    return Error::describing(domain, code, descriptions.value(code, QStringLiteral("")));
}

} // namespace vela
