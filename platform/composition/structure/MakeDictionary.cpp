#include "platform/composition/PatchRegistry.h"

namespace vela {
namespace {

class MakeDictionary : public Patch {
public:
    Output<Structure> dictionary{this, "dictionary"};

    bool execute(const Execution&) override {
        QVariantMap values;
        for (const Port* port : inputs()) values.insert(port->key(), port->variant());
        dictionary = Structure(values);
        return true;
    }

protected:
    Port* makeInput(const QString& key) override { return &addInput(PortType::Any, key); }
};

const bool registered = PatchRegistry::add<MakeDictionary>(
    {"MakeDictionary", "Structure", "Puts values into a dictionary. Every input that is given becomes an entry.",
     R"("player": {"class": "MakeDictionary", "name": "=title", "score": "=level"})"});

} // namespace
} // namespace vela
