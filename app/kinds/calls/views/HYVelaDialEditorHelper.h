#pragma once

#include "platform/ui/ViewController.h"

namespace vela {

class Show;

struct HYVelaDialEditorHelper {
    // The editor of the skin of that show's call page, with the address of the call service.
    static Ref<ViewController> getView(const Ref<Show>& delegate);
};

} // namespace vela
