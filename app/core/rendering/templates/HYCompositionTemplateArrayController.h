#pragma once

#include "platform/object/ListController.h"

namespace vela {

// The templates as lists show them, with a search text. Changed on the main thread.
class HYCompositionTemplateArrayController : public ListController {
public:
    Property<QString> filterString{
        this, "filterString", {}, &HYCompositionTemplateArrayController::updateFilterPredicate};
    // Shown whatever is searched for; counts from the next `updateFilterPredicate` on.
    Property<QStringList> alwaysIncludedNames{this, "alwaysIncludedNames"};

    // Templates of the category "Debug" are only there with the user default of that name.
    void updateFilterPredicate();
};

} // namespace vela
