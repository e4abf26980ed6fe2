#include "app/core/sources/base/SourceFilters.h"

#include "app/core/rendering/NMVideoFrame.h"
#include "app/core/rendering/compositions/HYFilter.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/rendering/templates/HYCompositionTemplate.h"
#include "app/core/sources/HYSource.h"
#include "app/core/sources/base/FilterThread.h"
#include "app/core/sources/base/SourceStatistics.h"
#include "app/core/sources/base/SourceSuppliers.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Log.h"
#include "platform/threads/ThreadChecks.h"
#include "platform/ui/keyboard/KeyCodes.h"

namespace vela {

SourceFilters::SourceFilters(HYSource& source) : source_(source) {}
SourceFilters::~SourceFilters() = default;

SourceFilters::Filters SourceFilters::chain() const {
    std::lock_guard lock(mutex_);
    return chain_;
}

void SourceFilters::post(const QString& notification) const {
    NotificationCenter::shared().post(notification, &source_, {{"HYSource", toVariant(refOf(&source_))}});
}

// ---- The chain

Ref<HYFilter> SourceFilters::makeFilter(const Ref<HYCompositionTemplate>& filterTemplate) const {
    if (filterTemplate->composition()) return make<HYFilter>(filterTemplate);
    logMessage(QStringLiteral("ERROR: could not create filter from template %1").arg(filterTemplate->description()));
    return nullptr;
}

// Frames go through these filters from now on.
void SourceFilters::use(const Filters& filters) {
    for (const auto& filter : filters) {
        filter->parentSource = weakOf<Object>(&source_);
        filter->setPreviewMode(false);
    }
    const bool needsThread = !filters.isEmpty() && !source_.isCleanedUp();
    std::shared_ptr<FilterThread> thread;
    {
        std::lock_guard lock(mutex_);
        thread = thread_;
    }
    if (needsThread && !thread) thread = std::make_shared<FilterThread>(source_.name());
    Filters before; // freed outside the lock
    {
        std::lock_guard lock(mutex_);
        before = std::exchange(chain_, filters);
        ++chainNumber_;
        thread_ = needsThread ? thread : nullptr;
    }
    if (needsThread)
        thread->keepOnly(filters);
    else if (thread)
        thread->stop();

    source_.suppliers_->renderersDidChange();
    source_.hasNonOpaqueFilter = !std::ranges::all_of(filters, &HYFilter::isOutputOpaque);
    resetPerformanceMetering();
}

void SourceFilters::insert(const Ref<HYFilter>& filter, int index) {
    Filters filters = chain();
    if (index < 0 || index > filters.size()) index = int(filters.size());
    filters.insert(index, filter);
    use(filters);
    source_.filters.insert(index, filter);
}

Ref<HYFilter> SourceFilters::addNewFilterFromTemplate(const Ref<HYCompositionTemplate>& filterTemplate) {
    requireMainThread();
    const auto filter = filterTemplate ? makeFilter(filterTemplate) : nullptr;
    if (!filter) return nullptr;
    insert(filter, -1);
    post(HYSourceAddedFilterNotification);
    return filter;
}

void SourceFilters::addFilter(const Ref<HYFilter>& filter, int index) {
    requireMainThread();
    if (!filter || chain().contains(filter)) return;
    insert(filter, index);
    post(HYSourceMovedFilterNotification);
}

Ref<HYFilter> SourceFilters::removeFilterAtIndex(int index) {
    requireMainThread();
    Filters filters = chain();
    if (index < 0 || index >= filters.size()) return nullptr;
    const auto filter = filters.takeAt(index);
    use(filters);
    source_.filters.removeAt(index);
    post(HYSourceRemovedFilterNotification);
    return filter;
}

Ref<HYFilter> SourceFilters::filterAtIndex(int index) const {
    return chain().value(index);
}

void SourceFilters::moveFilterFromIndex(int from, int to) {
    requireMainThread();
    Filters filters = chain();
    if (filters.isEmpty()) return;
    from = std::clamp(from, 0, int(filters.size()) - 1);
    to = std::clamp(to, 0, int(filters.size()) - 1);
    if (from != to) {
        filters.move(from, to);
        use(filters);
        source_.filters = filters;
    }
    post(HYSourceMovedFilterNotification);
}

void SourceFilters::resetPerformanceMetering() {
    for (const auto& filter : chain()) filter->resetFilterPerformanceMetering();
    source_.statistics_->resetFilterTimes();
}

void SourceFilters::cleanup() {
    const Filters filters = chain();
    use(filters);                                         // ends the thread, and lets the suppliers go
    for (const auto& filter : filters) filter->cleanup(); // sources may hold each other through their filters
}

bool SourceFilters::apply(const Frame& frame, std::function<void(const Frame&)> done) {
    Filters filters;
    std::shared_ptr<FilterThread> thread;
    double time;
    {
        std::lock_guard lock(mutex_);
        if (frame_.lock() != frame) arrival_ = hostSeconds();
        frame_ = frame;
        usedNumber_ = chainNumber_;
        filters = chain_;
        thread = thread_;
        time = timeNow();
    }
    if (!frame) return false;
    if (!thread) return !filters.isEmpty();
    const auto finish = [weak = weakOf(&source_), done = std::move(done)](const Frame& result, double seconds) {
        const auto source = weak.lock();
        if (!source) return;
        source->statistics_->filtersDidRender(seconds);
        done(result);
    };
    if (!thread->offer(frame, time, filters, finish)) source_.statistics_->filtersDidDropFrame();
    return true;
}

// It goes by the stamps of the frames, and on while one of them stands.
double SourceFilters::timeNow() const {
    const Frame frame = frame_.lock();
    const MediaTime stamp = frame ? frame->presentationTimestamp() : MediaTime();
    return stamp.isNumeric() ? stamp.seconds() + hostSeconds() - arrival_ : hostSeconds();
}

SourceFilters::Reason SourceFilters::reasonToDraw(double standing, double frameDuration) const {
    std::unique_lock lock(mutex_);
    if (frame_.expired() || hostSeconds() - arrival_ < standing) return Reason::None;
    if (usedNumber_ != chainNumber_) return Reason::Change;
    const double time = timeNow();
    const Filters filters = chain_;
    lock.unlock();
    if (std::ranges::any_of(filters, [&](const auto& filter) { return filter->isDue(time, frameDuration); }))
        return Reason::Change;
    const bool areStatic = std::ranges::all_of(filters, &HYFilter::isStaticContent);
    return areStatic || standing == 0 ? Reason::None : Reason::Motion;
}

void SourceFilters::forgetFrame() {
    std::lock_guard lock(mutex_);
    frame_.reset();
}

// ---- Hot keys

SourceFilters::HotKeys SourceFilters::hotKeysForFilter(const HYFilter& filter) const {
    std::lock_guard lock(mutex_);
    return hotKeys_.value(filter.identifier());
}

void SourceFilters::setHotKeys(const HotKeys& hotKeys, const HYFilter& filter) {
    requireMainThread();
    std::lock_guard lock(mutex_);
    hotKeys_.insert(filter.identifier(), hotKeys);
}

bool SourceFilters::triggerInputs(const NMHotkey& pressed) {
    if (pressed.isEmpty()) return false;
    constexpr quint64 modifiers = KeyCodes::Shift | KeyCodes::Control | KeyCodes::Option | KeyCodes::Command;
    const NMHotkey wanted(pressed.keyCode(), pressed.modifierFlags() & modifiers);
    bool isHandled = false;
    for (const auto& filter : chain()) {
        for (const QString& key : hotKeysForFilter(*filter).keys(wanted)) {
            if (key.endsWith(HYProtocolSuffixTypeSignal))
                filter->scheduleSignalForInputKey(key);
            else
                filter->setValue(!filter->valueForInputKey(key).toBool(), key);
            isHandled = true;
            velaLog(LogTriggers, 3,
                    QStringLiteral("handleKeyEquivalent <0x%1> - %2 sent to video filter %3 to toggle \"%4\"")
                        .arg(QString::number(quintptr(&source_), 16), wanted.debugDescription(), filter->description(),
                             key));
        }
    }
    return isHandled;
}

} // namespace vela
