#pragma once

#include <QVariantMap>
#include <functional>

namespace vela {

// What windows have to tell the application's diagnostics, which lie above them. Until somebody listens, errors go to
// the log and usage is not counted.

void reportUsageEvent(const QString& name, const QVariantMap& properties = {});
void reportErrorWithMessage(const QString& message);

struct ReportListener {
    std::function<void(const QString& name, const QVariantMap& properties)> usageEvent;
    std::function<void(const QString& message)> error;
};
// At launch, before other threads report.
void setReportListener(ReportListener listener);

} // namespace vela
