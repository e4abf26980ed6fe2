#include "platform/composition/PatchBudget.h"

#include <utility>

namespace vela {

static thread_local PatchBudget* current = nullptr;

PatchBudget::Scope::Scope(PatchBudget& budget) : outer_(std::exchange(current, &budget)) {}

PatchBudget::Scope::~Scope() {
    current = outer_;
}

bool PatchBudget::take() {
    if (current && holds()) ++current->asked_;
    return holds();
}

bool PatchBudget::holds() {
    return !current || !current->isExceeded();
}

} // namespace vela
