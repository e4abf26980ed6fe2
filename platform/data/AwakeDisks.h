#pragma once

#include <QStringList>

namespace vela {

// A disk that has had nothing to do for some minutes stops, and then takes up to ten seconds to answer. This gives each
// on which such files lie something to do: it reads a little from the disk itself. Waits for those that hang.
void keepDisksAwake(const QStringList& files);

} // namespace vela
