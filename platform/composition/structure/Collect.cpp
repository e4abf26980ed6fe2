#include "platform/composition/PatchRegistry.h"
#include "platform/composition/logic/Signal.h"

#include <algorithm>

namespace vela {
namespace {

constexpr int mostEntries = 10'000;

class Collect : public Patch {
public:
    Input<QVariant> value{this, "value"};
    Input<bool> each{this, "each", false, {.help = "The value is a list, and its entries are gathered one by one"}};
    Input<bool> add{this, "add", false, {.help = "Signal: puts the value at the end"}};
    Input<bool> removeFirst{this, "removeFirst", false, {.help = "Signal"}},
        clear{this, "clear", false, {.help = "Signal"}};
    Input<Structure> unwanted{this, "unwanted", {}, {.help = "A list of entries"}};
    Input<bool> remove{
        this, "remove", false, {.help = "Signal: takes out what is unwanted, and refuses it from then on"}};
    Input<int> size{
        this, "size", 100, {.help = "With more entries the first go", .minimum = 1, .maximum = mostEntries}};
    Output<Structure> list{this, "list"};

    bool execute(const Execution&) override {
        if (isFired(clear)) entries_.clear();
        if (isFired(removeFirst) && !entries_.isEmpty()) entries_.removeFirst();
        if (isFired(add)) {
            if (each)
                entries_.append(portValue<Structure>(value).value_or(Structure()).list());
            else
                entries_.append(value);
        }
        if (isFired(remove)) {
            refused_.append(unwanted().list());
            if (refused_.size() > mostEntries) refused_.remove(0, refused_.size() - mostEntries);
        }
        if (!refused_.isEmpty()) entries_.removeIf([this](const QVariant& entry) { return refused_.contains(entry); });
        const int most = std::clamp(size(), 1, mostEntries);
        if (entries_.size() > most) entries_.remove(0, entries_.size() - most);
        list = Structure(entries_);
        return true;
    }

private:
    QVariantList entries_, refused_;
};

const bool registered =
    PatchRegistry::add<Collect>({"Collect", "Structure", "Gathers values in a list, one at each signal.",
                                 R"("history": {"class": "Collect", "value": "=title", "add": "=press", "size": 20})"});

} // namespace
} // namespace vela
