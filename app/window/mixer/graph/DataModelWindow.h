#pragma once

#include "app/core/show/ShowAttachment.h"

namespace vela {

class WindowController;

// A show's one window "Data Model". Main thread.
class DataModelWindow : public ShowAttachment {
public:
    using ShowAttachment::ShowAttachment;
    // With a new view each time.
    void showDataModelView();
    void cleanup() override { dataModelGraphWindowController.reset(); }

    Ref<WindowController> dataModelGraphWindowController; // null until it was shown
};

} // namespace vela
