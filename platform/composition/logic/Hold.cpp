#include "platform/composition/PatchRegistry.h"

namespace vela {
namespace {

class Hold : public Patch {
public:
    Input<bool> hold{this, "hold", false, {.help = "On: the value of the last frame before stays"}};
    Input<QVariant> value{this, "value"};
    Output<QVariant> result{this, "value"};

    bool execute(const Execution&) override {
        if (!hold) result = value;
        return true;
    }

protected:
    bool needs(const Port& input) const override { return &input == &hold || !hold; }
};

const bool registered = PatchRegistry::add<Hold>({"Hold", "Logic", "Passes a value on, or keeps the one it had.",
                                                  R"("kept": {"class": "Hold", "hold": "=on", "value": "=level"})"});

} // namespace
} // namespace vela
