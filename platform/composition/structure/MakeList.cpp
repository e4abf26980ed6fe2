#include "platform/composition/PatchRegistry.h"

namespace vela {
namespace {

class MakeList : public Patch {
public:
    Output<Structure> list{this, "list"};

    bool execute(const Execution&) override {
        QVariantList values;
        for (const Port* port : entries_) values.append(port ? port->variant() : QVariant());
        list = Structure(values);
        return true;
    }

protected:
    Port* makeInput(const QString& key) override { return addNumberedInput(entries_, key); }

private:
    std::vector<Port*> entries_;
};

const bool registered = PatchRegistry::add<MakeList>(
    {"MakeList", "Structure", "Puts values into a list. Its inputs are called \"0\", \"1\", …",
     R"("pair": {"class": "MakeList", "0": "=title", "1": "=level"})"});

} // namespace
} // namespace vela
