#include "platform/composition/Macro.h"
#include "platform/composition/PatchBudget.h"
#include "platform/composition/PatchRegistry.h"

#include <algorithm>

namespace vela {
namespace {

constexpr int mostCopies = 1000;

// Every copy is an instance of its own, so that it keeps its state and its laid-out texts. Copies that are no longer
// needed wait for the next time.
class Repeat : public Macro {
public:
    Input<int> count{
        this, "count", 0, {.help = "How often; 0: once for each entry of the list", .maximum = mostCopies}};
    Input<Structure> list{this, "list", {}, {.help = "Formulas inside find a copy's entry as \"item\""}};
    Input<QString> by{
        this, "by", "", {.help = "A member that tells the entries apart: each keeps its copy wherever it moves"}};

    void build(const PatchDescriptionRef& description) override {
        description_ = description;
        const Macro& first = addCopy();
        for (const Port* port : first.inputs())
            if (port != &first.enable && !input(port->key()))
                addInput(port->type(), port->key(), port->attributes()).setDefault(port->defaultVariant());
        for (const Port* port : first.outputs()) addOutput(PortType::Structure, port->key(), {.help = "Of all copies"});
        feedCopy(*copies_.front());
    }

    bool isDrawing() const override { return copies_.front()->isDrawing(); }
    bool wantsEveryFrame() const override { return copies_.front()->wantsEveryFrame(); }
    std::vector<Patch*> subpatches() const override {
        std::vector<Patch*> patches;
        for (const auto& copy : copies_) patches.push_back(copy.get());
        return patches;
    }

    void draw(Canvas& canvas) const override {
        for (int i = 0; i < shown_; ++i) copies_[i]->draw(canvas);
    }

protected:
    void runInside(const Execution& frame) override {
        const int wanted = std::min(count ? count() : list().count(), mostCopies);
        while (int(copies_.size()) < wanted && PatchBudget::take()) feedCopy(addCopy());
        if (!PatchBudget::holds()) return; // the last copy may lack parts
        followEntries(wanted);
        for (int i = wanted; i < shown_; ++i) copies_[i]->suspend();
        shown_ = wanted;
        for (int i = 0; i < shown_; ++i) {
            const Repetition repetition{i, shown_, list().at(i)};
            Execution inside = frame;
            inside.repetition = &repetition;
            copies_[i]->run(inside);
        }
        gatherOutputs();
    }

private:
    Macro& addCopy() {
        copies_.push_back(std::make_unique<Macro>());
        copies_.back()->build(description_);
        return *copies_.back();
    }

    // What comes gets the copies of what has gone.
    void followEntries(int wanted) {
        QVariantList names;
        for (int i = 0; i < wanted && !by().isEmpty(); ++i)
            names.append(portValue<Structure>(list().at(i)).value_or(Structure()).value(by()));
        if (names == names_) return;
        const QVariantList before = std::exchange(names_, names);
        auto former = std::exchange(copies_, decltype(copies_)(copies_.size()));
        for (int i = 0; i < names.size(); ++i)
            if (const qsizetype place = before.indexOf(names[i]); place >= 0) copies_[i] = std::move(former[place]);
        auto next = former.begin();
        for (auto& copy : copies_) {
            if (copy) continue;
            next = std::find_if(next, former.end(), [](const auto& left) { return left != nullptr; });
            copy = std::move(*next);
        }
    }

    void feedCopy(const Macro& copy) {
        for (Port* port : copy.inputs())
            if (const Port* own = input(port->key()); own && port != &copy.enable) feed(*port, *own);
    }

    void gatherOutputs() {
        for (Port* port : outputs()) {
            QVariantList values;
            for (int i = 0; i < shown_; ++i) values.append(copies_[i]->output(port->key())->variant());
            port->setVariant(values);
        }
    }

    PatchDescriptionRef description_;
    std::vector<std::unique_ptr<Macro>> copies_;
    QVariantList names_; // of the entries whose copies come first
    int shown_ = 0;
};

const bool registered = PatchRegistry::add<Repeat>(
    {"Repeat", "Group", "Repeats what is inside. Formulas inside know \"index\", \"copies\" and \"item\".",
     R"("rows": {"class": "Repeat", "list": "=list", "nodes": {"row": {"class": "Text", "string": "=item.name", "y": "=index * -60"}}})"});

} // namespace
} // namespace vela
