#pragma once

#include "platform/object/Object.h"

namespace vela {

class HYSource;

// Hears which sources "addMedia:" has added, if it is the object of that action. The user chooses the files after the
// action has returned; when he cancels nobody is called.
using AddedSourcesHandler = std::function<void(const QList<Ref<HYSource>>& added)>;

} // namespace vela
