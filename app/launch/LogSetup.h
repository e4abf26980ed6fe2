#pragma once

#include <QList>
#include <QString>

namespace vela {

// One domain of the log: the setting that holds its level, and the level without it.
struct LogDomainSetting {
    int domain;
    QString key;
    int level;
};
// In the order of the domains.
const QList<LogDomainSetting>& logDomainSettings();

// Gives each domain its level and opens the log file. Before anything else in the process.
void openLog();
// By another instance, to which this one may only hand over what it got.
bool isLogInUse();

} // namespace vela
