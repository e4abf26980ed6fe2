#pragma once

namespace vela {

// How many patches one instance of a composition may make. Repeated groups inside each other multiply, so that a tiny
// file could ask for more than there is memory.
class PatchBudget {
public:
    static constexpr int mostPatches = 50'000;

    // While it lives, patches that this thread makes are counted against the budget.
    class Scope {
    public:
        explicit Scope(PatchBudget& budget);
        ~Scope();
        Scope(const Scope&) = delete;

    private:
        PatchBudget* const outer_;
    };
    // Counts one patch. False when the budget has no room for it; always true outside of all scopes.
    static bool take();
    // False once it has refused one.
    static bool holds();

    // Whether a patch has been refused.
    bool isExceeded() const { return asked_ > mostPatches; }

private:
    int asked_ = 0;
};

} // namespace vela
