#pragma once

#include "platform/object/ObservedPath.h"

#include <thread>
#include <vector>

namespace vela {

// One observer of one key path. A change of an object on the path puts an event into the queue, under that object's
// lock; the thread that made the change takes its own events out again and calls the handler.
class Observation : public std::enable_shared_from_this<Observation> {
public:
    Observation(Object* root, const Object* observer, const QString& keyPath, ObserveOptions options,
                ChangeHandler handler);

    void start();
    // Does not wait for calls on other threads: the last of them frees the handler when it comes out.
    void end();

    enum Step {
        Stored,     // a value was stored; the change tells which
        Changed,    // the value has to be read anew
        WillChange, // the change holds the value at the end of the path, when old ones are asked for
        ObjectGone,
    };
    // Never waits, calls nobody.
    void enqueue(const Ref<PathNode>& node, Step step, const Change& change = {});
    // Makes the calls that the calling thread owes.
    void deliver();
    QVariant endValue() const;

    // For objects that tell of a change later than they made it: their observers get these two values, whatever the key
    // holds by now.
    static void announceChange(Object& object, const QString& key, const QVariant& before, const QVariant& now);
    // Whether anybody observes that key of the object.
    static bool isObserved(const Object& object, const QString& key);

    bool wantsOld() const { return options_ & Old; }
    bool wantsPrior() const { return options_ & Prior; }

private:
    friend class ObservedPath;

    struct Event {
        std::thread::id thread;
        Ref<PathNode> node;
        Step step;
        Change change;
    };

    // The node's entry in the table of its object.
    void watch(Object& object, const Ref<PathNode>& node);
    void unwatch(Object& object, const PathNode& node);
    // The key paths that the value of the key follows.
    static QStringList pathsAffecting(const Object& object, const QString& key);

    void leave(std::unique_lock<BriefLock>& lock);
    void process(Event& event);
    void call(Change& change);
    // Keeps the value for the next change, and answers the one that was kept.
    QVariant exchangeLast(const QVariant& value);

    const Weak<Object> root_;
    const Weak<const Object> observer_;
    const bool hasObserver_;
    const QString keyPath_;
    const QStringList names_;
    const ObserveOptions options_;
    const bool isDirect_; // a stored property of the object itself: each event tells the old value
    ObservedPath path_{*this};
    std::atomic<bool> hasEnded_ = false;

    BriefLock mutex_;          // guards what follows; taken after an object's
    std::vector<Event> queue_; // of all threads
    int callers_ = 0;          // who may be using the handler
    ChangeHandler handler_;
    QVariant last_; // when old values are asked for and events don't tell them: the one that was told last
};

// Who watches which key of one object. Guarded by the object's mutex.
struct WatchTable {
    struct Watch {
        const PropertyBase* property; // null for other keys
        QString key;
        std::shared_ptr<Observation> observation;
        Ref<PathNode> node;
    };
    std::vector<Watch> watches;
    std::recursive_mutex turn;
};

} // namespace vela
