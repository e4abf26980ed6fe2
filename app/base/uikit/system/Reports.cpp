#include "app/base/uikit/system/Reports.h"

#include "platform/threads/Log.h"

namespace vela {

namespace {
ReportListener& listener() {
    static ReportListener listener;
    return listener;
}
} // namespace

void reportUsageEvent(const QString& name, const QVariantMap& properties) {
    if (listener().usageEvent) listener().usageEvent(name, properties);
}

void reportErrorWithMessage(const QString& message) {
    if (listener().error)
        listener().error(message);
    else
        logMessage(message);
}

void setReportListener(ReportListener newListener) {
    listener() = std::move(newListener);
}

} // namespace vela
