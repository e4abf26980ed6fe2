#pragma once

#include <QIcon>

// What the library knows of the application that it is part of.

namespace vela::NMAccountResources {

// Null when the application has none.
QString appId();
// The revision without any "M".
QString appVersion();
QIcon accountsIcon();

} // namespace vela::NMAccountResources
