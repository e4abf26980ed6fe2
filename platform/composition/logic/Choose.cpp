#include "platform/composition/PatchRegistry.h"

namespace vela {
namespace {

class Choose : public Patch {
public:
    Input<int> index{this, "index", 0, {.help = "Which of the inputs \"0\", \"1\", … is passed on"}};
    Output<QVariant> value{this, "value", {.help = "Nothing when there is no such input"}};

    bool execute(const Execution&) override {
        const Port* chosen = choice(index);
        value = chosen ? chosen->variant() : QVariant();
        return true;
    }

protected:
    Port* makeInput(const QString& key) override { return addNumberedInput(choices_, key); }

    // Inputs that are not chosen do not run.
    bool needs(const Port& input) const override { return &input == &index || &input == choice(index); }

private:
    const Port* choice(int number) const { return number < int(choices_.size()) ? choices_[number] : nullptr; }

    std::vector<Port*> choices_;
};

const bool registered = PatchRegistry::add<Choose>(
    {"Choose", "Logic", "Passes one of several values on. What only the others need does not run.",
     R"("feed": {"class": "Choose", "index": "=on ? 1 : 0", "0": "=camera", "1": "=other"})"});

} // namespace
} // namespace vela
