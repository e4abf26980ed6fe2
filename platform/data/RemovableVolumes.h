#pragma once

#include <QStringList>

namespace vela {

// The folders under which desktops have mounted sticks and cards. None of these is asked: one may be silent.
QStringList removableVolumes();

} // namespace vela
