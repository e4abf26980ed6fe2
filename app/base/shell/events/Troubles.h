#pragma once

#include "platform/object/Property.h"
#include "platform/threads/Queue.h"

namespace vela {

// Something that is wrong, as the operator reads it.
struct Trouble {
    // A note says what something still needs before it can run, and alarms nobody.
    enum class Weight { Note, Warning, Error };
    // A state is shown once it has lasted a second. An event, such as a lost connection, is shown at once, until
    // something else happens. What calls for the user stays until it was acknowledged.
    enum class Kind { State, Event, CallsForUser };

    QString text = {};
    Weight weight = Weight::Warning;
    QString advice = {}; // what the user can do about it
    // Where one press mends it: the title of its button, and what that does on the main thread. It holds others weakly.
    QString remedy = {};
    Block mend = {};
    Kind kind = Kind::State;
    QString subject = {}; // set by the record

    bool looksLike(const Trouble& other) const;
};

// What is wrong with one source, output, mix or show. Whoever notices it tells it here, and takes it back here;
// windows, phones and the question at the start of a show only read it:
//
//     source->troubles->tell("device", {.text = "Camera 1 is not connected"});
//     source->troubles->withdraw("device");
//
// Safe from any thread but those that run in real time.
class Troubles : public Object {
public:
    // The gravest first, of those the latest.
    Property<QList<Trouble>> shown{this, "shown"};
    bool isEmpty() const { return shown().isEmpty(); }
    Trouble gravest() const { return shown().value(0); } // without a text when nothing is wrong
    bool callsForUser() const;

    // Takes the place of what was told of that subject. Without a text it only ends that. What calls for the user gives
    // way to nothing less.
    void tell(const QString& subject, Trouble trouble);
    // Also what calls for the user.
    void withdraw(const QString& subject);

private:
    struct Told {
        Trouble trouble;
        uint64_t turn; // in which it came
        bool isDue;
    };
    template <typename Change> void change(Change&& change);
    void becomeDue(uint64_t turn);

    std::mutex mutex_;
    QList<Told> told_; // the latest first
    uint64_t turns_ = 0;
};

} // namespace vela
