#pragma once

#include "object/Object.h"

#include <condition_variable>
#include <thread>
#include <vector>

namespace vela {

// One observer of one key path. It keeps a node for each object that the path meets, and an entry in that object's
// table; a change there puts an event into the queue, and one thread at a time works the queue off.
class Observation : public std::enable_shared_from_this<Observation> {
public:
    Observation(Object* root, const Object* observer, const QString& keyPath, ObserveOptions options,
                ChangeHandler handler);

    void start();
    // Waits at most 2 ms for a call on another thread, which then clears up when it comes out.
    void end();

    enum Step {
        Stored,     // a value was stored; the change tells which
        Changed,    // the value has to be read anew
        WillChange, // the change holds the value at the end of the path, when old ones are asked for
        ObjectGone,
    };
    // Never waits, calls nobody. A node stands for one of the objects that the path meets.
    void enqueue(unsigned node, Step step, const Change& change = {});
    // Makes the calls that are due, unless another thread is about it.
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
    struct Event {
        unsigned node;
        Step step;
        Change change;
    };
    // An object that the path leads to. The paths that its value follows, when it is a computed one, have nodes too.
    struct Node {
        QStringList path;
        int level = 0;
        bool isInList = false; // the value at the end is then a list of values
        unsigned parent = 0;
        unsigned dependent = 0; // the node whose value follows this path; 0 on the observed path itself
        unsigned id = 0;
        Weak<Object> object;

        bool isLeaf() const { return level == path.size() - 1; }
        const QString& key() const { return path[level]; }
    };

    bool becomeWorker(std::unique_lock<BriefLock>& lock);
    void stopWorking(std::unique_lock<BriefLock>& lock);
    Event takeEvent();
    void process(Event& event);
    bool isTold(const Event& event, const Node& node) const;
    void call(Change& change);
    void giveUp();

    const Node* find(unsigned id) const;
    void attach(const Ref<Object>& object, Node node);
    void attachBelow(const Node& node);
    void attachValue(const QVariant& value, const Node& node);
    unsigned relink(unsigned id);
    void detachBelow(unsigned id);
    void detach(const Node& node);

    const Weak<Object> root_;
    const Weak<const Object> observer_;
    const bool hasObserver_;
    const QString keyPath_;
    const QStringList names_;
    const ObserveOptions options_;

    BriefLock mutex_; // guards the fields up to the next gap
    std::condition_variable_any progress_;
    std::vector<Event> queue_;
    size_t next_ = 0;                            // the first event of the queue that is still to do
    uint64_t queued_ = 0, taken_ = 0, done_ = 0; // events since the start
    std::thread::id worker_;
    int waiting_ = 0;
    bool isStuck_ = false; // a thread waited for the present call in vain
    bool ended_ = false;

    // Touched by the worker alone.
    ChangeHandler handler_;
    std::vector<Node> nodes_; // by id
    unsigned lastId_ = 0;
    bool isDirect_ = false; // a property of the object itself: each event tells the old value
    QVariant last_;         // otherwise, when old values are asked for: the one that was told last
};

// Who watches which key of one object. Guarded by the object's mutex.
struct WatchTable {
    struct Watch {
        const PropertyBase* property; // null for other keys
        QString key;
        std::shared_ptr<Observation> observation;
        unsigned node;
    };
    std::vector<Watch> watches;
    std::recursive_mutex turn;
};

} // namespace vela
