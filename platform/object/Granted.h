#pragma once

#include <type_traits>
#include <utility>

namespace vela {

struct Reach;

// Something beyond a show that may be reached: an address, a file to be written, a program with its arguments. What
// reaches out takes this and no bare thing, so that nobody can forget to ask. `Reach::grant` makes them of what a show
// has a say in, once the user has allowed it.
template <typename Thing> class Granted {
public:
    // For what the program has thought of itself, with no word in it of a show, a page or anybody in the network.
    static Granted ofProgram(Thing thing) { return Granted(std::move(thing)); }

    const Thing& operator*() const { return thing_; }
    const Thing* operator->() const { return &thing_; }

    // The same in the form in which somebody wants it, such as the arguments that have the address in them.
    template <typename Change> auto as(Change change) const {
        return Granted<std::decay_t<std::invoke_result_t<Change, const Thing&>>>(change(thing_));
    }

private:
    friend struct Reach;
    template <typename Other> friend class Granted;
    explicit Granted(Thing thing) : thing_(std::move(thing)) {}

    Thing thing_;
};

} // namespace vela
