#pragma once

#include "app/base/keys/NMHotkey.h"
#include "app/core/sources/base/LayerClock.h"
#include "platform/object/Object.h"

#include <QHash>

namespace vela {

class FilterThread;
class HYCompositionTemplate;
class HYFilter;
class HYSource;
class NMVideoFrame;
class RenderedSource;

// The filters of a source, first to last, with their hot keys. While there are any they have a thread of their own.
// Changed on the main thread, or on the one that reads the show; the source's "filters" tells of each change.
class SourceFilters {
public:
    explicit SourceFilters(HYSource& source);
    ~SourceFilters();

    // At the end. Null when the template has no composition.
    Ref<HYFilter> addNewFilterFromTemplate(const Ref<HYCompositionTemplate>& filterTemplate);
    // Puts back a filter that was removed. Beyond the end it is appended.
    void addFilter(const Ref<HYFilter>& filter, int index);
    // Null beyond the end.
    Ref<HYFilter> removeFilterAtIndex(int index);
    Ref<HYFilter> filterAtIndex(int index) const;
    // An index beyond the end means the last.
    void moveFilterFromIndex(int from, int to);

    using HotKeys = QMap<QString, NMHotkey>; // by input
    HotKeys hotKeysForFilter(const HYFilter& filter) const;
    void setHotKeys(const HotKeys& hotKeys, const HYFilter& filter);
    // Pulses the signals and toggles the other inputs that have this key. False when there are none.
    bool triggerInputs(const NMHotkey& pressed);

    // ---- For the source

    // A record that gives no filter is kept, and written back at its place.
    void restore(const QVariantList& records);
    void restoreSources(const QVariantList& records, const std::function<Ref<RenderedSource>(const QString&)>& find);
    QVariantList records() const;
    // What frames go through. From any thread.
    using Filters = QList<Ref<HYFilter>>;
    Filters chain() const;
    void resetPerformanceMetering();
    void cleanup();

    // Hands the frame to the thread, which calls `done` unless the frame is dropped. False without filters, or for no
    // frame. From any thread; never waits.
    using Frame = std::shared_ptr<NMVideoFrame>;
    bool apply(const Frame& frame, std::function<void(const Frame&)> done);
    // Why they would make another picture of the last frame, if that has been standing for so many seconds. In no time
    // nothing moves.
    enum class Reason { None, Motion, Change };
    Reason reasonToDraw(double standing, double frameDuration) const;
    // Since somebody began to wait for the first picture, it was drawn again with what had been changed before.
    std::atomic<bool> isUpToDate = false;
    LayerClock clock; // of those who show the source: one of them asks for each frame
    // What is shown has not come this way.
    void forgetFrame();

private:
    Ref<HYFilter> makeFilter(const Ref<HYCompositionTemplate>& filterTemplate) const;
    Ref<HYFilter> makeFilter(const QVariantMap& record);
    QVariantMap record(const HYFilter& filter) const;
    double timeNow() const; // on the filters' clock, with the mutex held
    void insert(const Ref<HYFilter>& filter, int index);
    void use(const Filters& filters);
    void post(const QString& notification) const;

    HYSource& source_;

    mutable std::mutex mutex_; // for the rest; held only briefly
    Filters chain_;            // what frames go through: a change is complete here before anybody hears of it
    std::shared_ptr<FilterThread> thread_;
    int chainNumber_ = 0, usedNumber_ = 0; // counts the chains, and names the one that the last frame went through
    std::weak_ptr<NMVideoFrame> frame_;    // the last one
    double arrival_ = 0;                   // of that, on the host's clock
    QHash<QString, HotKeys> hotKeys_;      // by the filter's identifier
    QList<std::pair<int, QVariantMap>> unmadeRecords_; // with their places
};

} // namespace vela
