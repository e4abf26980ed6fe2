#include "libs/ndi/NDISourceBrowser.h"

#include "platform/object/NotificationCenter.h"
#include "platform/threads/Log.h"
#include "platform/threads/ThreadChecks.h"

namespace vela {

Ref<NDISourceBrowser> NDISourceBrowser::create(const Options& options, const Weak<NDISourceBrowserDelegate>& delegate) {
    return NDIRuntime::shared() ? make<NDISourceBrowser>(options, delegate) : nullptr;
}

Ref<NDISourceBrowser> NDISourceBrowser::sharedBrowser() {
    if (!NDIRuntime::shared()) return nullptr;
    static const auto& browser = *new Ref<NDISourceBrowser>(create({}));
    return browser;
}

NDISourceBrowser::NDISourceBrowser(const Options& options, const Weak<NDISourceBrowserDelegate>& delegate)
    : options_(options), delegate_(delegate) {}

void NDISourceBrowser::setup() {
    const auto tick = [weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->poll();
    };
    pollingTimer_ = Timer(finderQueue_, options_.pollingInterval, tick, Seconds(0), options_.pollingInterval / 2);
}

void NDISourceBrowser::stopAndCleanUp() {
    isStopped_ = true;
    finderQueue_.async([self = refOf(this)] {
        self->pollingTimer_.cancel();
        self->sourceFinder_.reset();
    });
}

QList<Ref<NDIReceiveSource>> NDISourceBrowser::sourcesWithName(const QString& name) const {
    auto found = availableSources();
    found.removeIf([&](const auto& source) { return source->name() != name; });
    return found;
}

void NDISourceBrowser::poll() {
    requireCurrent(finderQueue_);
    if (isStopped_) return;
    const auto runtime = sourceFinder_ ? nullptr : NDIRuntime::shared();
    if (runtime)
        sourceFinder_ =
            runtime->makeFinder(options_.includeLocalSources, options_.groups.join(','), options_.extraIPs.join(','));
    if (!sourceFinder_) return;
    const auto known = availableSources();
    auto gone = known;
    QList<Ref<NDIReceiveSource>> added;
    for (const NDISourceRecord& record : sourceFinder_->currentSources()) {
        const auto isThatOne = [&](const Ref<NDIReceiveSource>& source) { return source->source() == record; };
        gone.removeIf(isThatOne);
        if (std::ranges::none_of(known + added, isThatOne)) added.append(make<NDIReceiveSource>(record));
    }
    if (gone.isEmpty() && added.isEmpty()) return;
    auto found = known + added;
    found.removeIf([&](const auto& source) { return gone.contains(source); });
    sources_ = found; // at once, as whoever hears of a camera's new address looks whether its old one has gone
    for (const auto& source : std::as_const(added)) announce(source, true);
    for (const auto& source : std::as_const(gone)) announce(source, false);
}

void NDISourceBrowser::announce(const Ref<NDIReceiveSource>& source, bool isAdded) {
    logMessage(QString(isAdded ? "Added source: %1 " : "Removed source: %1 ").arg(source->description()));
    Queue::main().async([weak = weakOf(this), source, isAdded] {
        const auto self = weak.lock();
        if (!self || self->isStopped_) return;
        if (const auto delegate = self->delegate_.lock())
            isAdded ? delegate->browserDidAddSource(*self, source) : delegate->browserDidRemoveSource(*self, source);
        NotificationCenter::shared().post(isAdded ? NDISourceBrowserDidAddSourceNotification
                                                  : NDISourceBrowserDidRemoveSourceNotification,
                                          self.get(), {{NDISourceBrowserSourceKey, toVariant(source)}});
    });
}

} // namespace vela
