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
    // Returns at once; the thread that is inside a handler clears up when it comes out.
    void end();

    struct Event {
        enum Step {
            Changed,    // read the value anew
            ChangedTo,  // old and new value are given
            WillChange, // tell those who asked for it
            Remember,   // `before` is the old value of the change announced next
            ObjectGone,
        };
        unsigned node = 0;
        Step step = Changed;
        Change::Kind kind = Change::Setting;
        QVariant before, now;
        QList<int> indexes;
    };
    // Never waits, calls nobody.
    void enqueue(Event event);
    void deliver();
    QVariant endValue() const;

    bool wantsOld() const { return options_ & Old; }
    bool wantsPrior() const { return options_ & Prior; }

private:
    struct Node {
        unsigned id = 0, parent = 0;
        int level = 0;
        Weak<Object> object;
        std::vector<Token> dependencies;
    };

    bool becomeWorker(std::unique_lock<std::mutex>& lock);
    bool isLeaf(const Node& node) const { return node.level == int(names_.size()) - 1; }
    Node* find(unsigned id);
    void attach(const Ref<Object>& object, int level, unsigned parent);
    void attachValue(const QVariant& value, int level, unsigned parent);
    void detachBelow(unsigned id);
    void detach(Node& node);
    void relink(const Node& node);
    void process(Event& event);
    void processChange(Event& event, const Node& node);
    void call(Change change);
    void clear();

    const Weak<Object> root_, observer_;
    const bool hasObserver_;
    const QString keyPath_;
    const QStringList names_;
    const ObserveOptions options_;

    std::mutex mutex_; // guards the fields up to the next gap
    std::condition_variable progress_;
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
    QVariant last_; // the value at the end, kept when old ones are asked for
    bool isSimple_ = false;
};

// Who watches which key of one object. Guarded by the object's mutex.
struct WatchTable {
    struct Watch {
        QByteArray key;
        std::shared_ptr<Observation> observation;
        unsigned node;
        bool leaf;
    };
    std::vector<Watch> watches;
    int wantingOld = 0;
    std::recursive_mutex turn;
};

} // namespace vela
