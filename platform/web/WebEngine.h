#pragma once

#include "platform/web/WebPage.h"

namespace vela {

// Makes web pages. Main thread only.
class WebEngine {
public:
    // Whether its module is there. Opens nothing; any thread may ask.
    static bool isInstalled();
    // The first call opens the module, which takes a moment. Null, with a line in the log, when that fails.
    static WebEngine* shared();
    // Opens it in a moment for which `isQuiet` says so, on the main thread. It starts processes, each of which copies
    // the page tables of ours, and meanwhile no thread gets memory: on air the first page would cost half a second.
    static void openWhen(std::function<bool()> isQuiet);

    virtual std::unique_ptr<WebPage> makePage(const WebPage::Options& options = {}) = 0;
    // Forgets all that sites have stored, and the cache. The pages that are not private load anew.
    virtual void removeAllSiteData() = 0;

protected:
    ~WebEngine() = default;
};

// What the module exports. Site data are kept below the folder; the function is the one in WebAddress.h.
extern "C" WebEngine* velaStartWebEngine(const QString& folder, bool (*isOfTheWeb)(const QUrl&));

} // namespace vela
