#pragma once

#include <QString>

// The files that are written beside another, to take its place when they are complete.

namespace vela {

// A hidden name in the folder that tells which process writes the file. It is short: that of the target may have the
// greatest length allowed.
QString nextTemporaryPath(const QString& folder);
// Removes those of them whose writers were killed.
void removeAbandonedTemporaryFiles(const QString& folder);

} // namespace vela
