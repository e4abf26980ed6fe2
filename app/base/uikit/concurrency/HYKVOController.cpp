#include "app/base/uikit/concurrency/HYKVOController.h"

#include "app/base/uikit/concurrency/PrivateQueues.h"

#include <algorithm>

namespace vela {

HYKVOController::HYKVOController(const Ref<Object>& observer, bool retainObserved)
    : observer_(observer),
      retainsObserved_(retainObserved),
      asyncQueue_(hy_dispatch_queue_create(this, QStringLiteral("asyncQueue"))) {}

Queue HYKVOController::asyncQueue() const {
    std::lock_guard lock(mutex_);
    return asyncQueue_;
}

void HYKVOController::setAsyncQueue(const Queue& queue) {
    std::lock_guard lock(mutex_);
    asyncQueue_ = queue;
}

// ---- Observing

void HYKVOController::observe(const Ref<Object>& object, const QStringList& keyPaths, ObserveOptions options,
                              const Block& block) {
    const auto observer = observer_.lock();
    if (!observer || !object || !block) return;
    for (const QString& keyPath : keyPaths) {
        if (keyPath.isEmpty() || !enter(object, keyPath)) continue;
        auto handler = [observer = observer_, weak = Weak<Object>(object), keyPath, block](const Change& change) {
            const auto who = observer.lock(), where = weak.lock();
            if (who && where) block(who, where, {change, keyPath});
        };
        keep(object, keyPath, object->observe(observer.get(), keyPath, options, std::move(handler)));
    }
}

void HYKVOController::asyncObserve(const Ref<Object>& object, const QStringList& keyPaths, ObserveOptions options,
                                   const Block& block) {
    if (!block) return;
    observe(object, keyPaths, options, [self = weakOf(this), block](auto& observer, auto& observed, auto& change) {
        if (auto controller = self.lock()) controller->asyncQueue().async([=] { block(observer, observed, change); });
    });
}

void HYKVOController::asyncObserveOnMainQueue(const Ref<Object>& object, const QStringList& keyPaths,
                                              ObserveOptions options, const Block& block) {
    if (!block) return;
    observe(object, keyPaths, options, [block](auto& observer, auto& observed, auto& change) {
        Queue::main().async([=] { block(observer, observed, change); });
    });
}

// ---- What is observed

std::vector<HYKVOController::Observed>::iterator HYKVOController::find(const Ref<Object>& object,
                                                                       const QString& keyPath) {
    return std::find_if(observed_.begin(), observed_.end(), [&](const Observed& entry) {
        return entry.keyPath == keyPath && isSameObject(entry.object, object);
    });
}

// The place is taken before the observation starts, since a first call may come at once and observe as well.
bool HYKVOController::enter(const Ref<Object>& object, const QString& keyPath) {
    std::lock_guard lock(mutex_);
    if (find(object, keyPath) != observed_.end()) return false;
    const bool retains = retainsObserved_ && !isSameObject(observer_, object);
    observed_.push_back({object, retains ? object : nullptr, keyPath, {}});
    return true;
}

void HYKVOController::keep(const Ref<Object>& object, const QString& keyPath, Token token) {
    std::lock_guard lock(mutex_);
    if (auto entry = find(object, keyPath); entry != observed_.end()) entry->token = std::move(token);
}

template <typename F> void HYKVOController::remove(F&& matches) {
    std::vector<Observed> removed; // ends outside the lock
    std::lock_guard lock(mutex_);
    auto from = std::stable_partition(observed_.begin(), observed_.end(),
                                      [&](const Observed& entry) { return !matches(entry); });
    std::move(from, observed_.end(), std::back_inserter(removed));
    observed_.erase(from, observed_.end());
}

void HYKVOController::unobserve(const Ref<Object>& object, const QString& keyPath) {
    remove([&](const Observed& entry) { return entry.keyPath == keyPath && isSameObject(entry.object, object); });
}

void HYKVOController::unobserve(const Ref<Object>& object) {
    remove([&](const Observed& entry) { return isSameObject(entry.object, object); });
}

void HYKVOController::unobserveAll() {
    remove([](const Observed&) { return true; });
}

} // namespace vela
