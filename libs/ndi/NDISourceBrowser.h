#pragma once

#include "libs/ndi/NDIReceiveSource.h"

namespace vela {

class NDISourceBrowser;

// Called on the main thread, each time before the notification.
class NDISourceBrowserDelegate {
public:
    virtual ~NDISourceBrowserDelegate() = default;
    virtual void browserDidAddSource(NDISourceBrowser& browser, const Ref<NDIReceiveSource>& source) = 0;
    virtual void browserDidRemoveSource(NDISourceBrowser& browser, const Ref<NDIReceiveSource>& source) = 0;
};

// Keeps an idle receiver for each source on the network. Safe from any thread.
class NDISourceBrowser : public Object {
public:
    struct Options {
        Seconds pollingInterval{1}; // the first look is taken at once
        QStringList extraIPs, groups;
        bool includeLocalSources = true;
    };

    // Null without a runtime.
    static Ref<NDISourceBrowser> create(const Options& options, const Weak<NDISourceBrowserDelegate>& delegate = {});
    // For lists to choose from: it has the default options, and stays. Null without a runtime.
    static Ref<NDISourceBrowser> sharedBrowser();

    NDISourceBrowser(const Options& options, const Weak<NDISourceBrowserDelegate>& delegate);

    QList<Ref<NDIReceiveSource>> availableSources() const { return sources_; }
    QList<Ref<NDIReceiveSource>> sourcesWithName(const QString& name) const; // only tests call it

    // Nothing is announced after this. The sources stay as they were.
    void stopAndCleanUp();

protected:
    void setup() override;

private:
    void poll();
    void announce(const Ref<NDIReceiveSource>& source, bool isAdded);

    const Options options_;
    const Weak<NDISourceBrowserDelegate> delegate_;
    const Queue finderQueue_{QStringLiteral("com.nemba.NDI.finder")};
    ListProperty<Ref<NDIReceiveSource>> sources_{this, "sources"};
    std::atomic<bool> isStopped_ = false;
    std::unique_ptr<NDIRuntime::Finder> sourceFinder_; // the queue's, as is the timer
    Timer pollingTimer_;
};

// Posted on the main thread by the browser, with the NDIReceiveSource under the key.
inline const QString NDISourceBrowserDidAddSourceNotification =
    QStringLiteral("NDISourceBrowserDidAddSourceNotification");
inline const QString NDISourceBrowserDidRemoveSourceNotification =
    QStringLiteral("NDISourceBrowserDidRemoveSourceNotification");
inline const QString NDISourceBrowserSourceKey = QStringLiteral("source");

} // namespace vela
