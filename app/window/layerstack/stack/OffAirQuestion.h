#pragma once

#include "platform/object/Object.h"

namespace vela {

// Whether the user wants these layers or variants deleted, which is asked only when one of them is on air.
bool mayDelete(const QList<Ref<Object>>& objects);

} // namespace vela
