#pragma once

namespace vela {

class ChangesFromElsewhere;

// Within `ChangesFromElsewhere`, while one lives, what this thread changes is the operator's own again: such as the
// text that he is typing when a phone starts the show, and which counts from then on.
class ChangesByHand {
public:
    ChangesByHand();
    ~ChangesByHand();
    ChangesByHand(const ChangesByHand&) = delete;

private:
    ChangesFromElsewhere* const interrupted_;
};

} // namespace vela
