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
    // Why that is null.
    static QString obstacle();
    // To be called at the launch. Opens it in a moment for which `isQuiet` says so, on the main thread, when nobody has
    // touched a key or the mouse for some seconds: the windows stand still meanwhile.
    static void openWhen(std::function<bool()> isQuiet);
    // Opens it now if there was no such moment since the launch. It starts processes, each of which copies the page
    // tables of ours, and no thread gets memory then: on air the first page would cost half a second.
    static void openBeforeAir();

    virtual std::unique_ptr<WebPage> makePage(const WebPage::Options& options = {}) = 0;
    // Forgets all that sites have stored, and the cache. The pages that are not private load anew.
    virtual void removeAllSiteData() = 0;

protected:
    ~WebEngine() = default;
};

// What the module needs of us.
struct WebEngineSetup {
    QString folder;                  // site data are kept below it
    bool (*isOfTheWeb)(const QUrl&); // the function of WebAddress.h
    int proxyPort;                   // of the SOCKS proxy that makes all connections; 0 for those of the system
    void (*openPort)(int port);      // a page that began on this machine wants to reach that port of it
};
// What the module exports.
extern "C" WebEngine* velaStartWebEngine(const WebEngineSetup& setup);

} // namespace vela
