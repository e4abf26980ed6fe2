#pragma once

#include "app/window/editors/inputs/HYParameterViewController.h"

namespace vela {

// The editor that the input's name and type ask for. Null for an input that has none, or that the editor of its font
// shows.
Ref<HYParameterViewController> parameterControllerFor(const EditedInput& input);

} // namespace vela
