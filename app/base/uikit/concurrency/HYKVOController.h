#pragma once

#include "platform/object/Object.h"
#include "platform/threads/Queue.h"

#include <vector>

namespace vela {

// Observes on behalf of one object, which it holds weakly, and hands the changes on. What it observes lives on as long
// as it is observed, except for the observer itself. All ends when the controller goes or the observer is gone.
//
// Nothing is registered without an object, a key path or a block, nor for a key path of an object that is observed here
// already: the first block stays. Only tests call this.
class HYKVOController : public Object {
public:
    struct KeyPathChange : Change {
        QString keyPath;
    };
    using Block =
        std::function<void(const Ref<Object>& observer, const Ref<Object>& object, const KeyPathChange& change)>;

    explicit HYKVOController(const Ref<Object>& observer, bool retainObserved = true);

    // Calls the block inside the change, on its thread.
    void observe(const Ref<Object>& object, const QStringList& keyPaths, ObserveOptions options, const Block& block);
    // Calls the block later on the controller's queue, one call at a time in the order of the changes.
    void asyncObserve(const Ref<Object>& object, const QStringList& keyPaths, ObserveOptions options,
                      const Block& block);
    // Calls the block later on the main queue, also when the change was made there.
    void asyncObserveOnMainQueue(const Ref<Object>& object, const QStringList& keyPaths, ObserveOptions options,
                                 const Block& block);

    void unobserve(const Ref<Object>& object, const QString& keyPath);
    void unobserve(const Ref<Object>& object);
    void unobserveAll();

    // A new queue gets the changes from then on.
    Queue asyncQueue() const;
    void setAsyncQueue(const Queue& queue);

private:
    struct Observed {
        Weak<Object> object;
        Ref<Object> retained;
        QString keyPath;
        Token token;
    };
    bool enter(const Ref<Object>& object, const QString& keyPath);
    void keep(const Ref<Object>& object, const QString& keyPath, Token token);
    std::vector<Observed>::iterator find(const Ref<Object>& object, const QString& keyPath);
    template <typename F> void remove(F&& matches);

    const Weak<Object> observer_;
    const bool retainsObserved_;
    mutable std::mutex mutex_; // guards the rest
    Queue asyncQueue_;
    std::vector<Observed> observed_;
};

} // namespace vela
