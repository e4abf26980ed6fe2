#pragma once

#include "platform/web/WebEngine.h"

#include <QSet>

class QWebEngineProfile;
class QWebEngineUrlRequestInterceptor;

namespace vela {

class EnginePage;
using ProfileRef = std::shared_ptr<QWebEngineProfile>;

// Qt WebEngine as the application's web engine. Qt can't empty a profile, so the site data lie in a numbered folder,
// and removing them means going on in the next one.
class Engine final : public WebEngine {
public:
    explicit Engine(const WebEngineSetup& setup);

    std::unique_ptr<WebPage> makePage(const WebPage::Options& options) override;
    void removeAllSiteData() override;
    // Pages have to go before their profiles, and those before the application, whoever still holds them.
    void shutDown();

    // Whether an address leads away from this machine, or else may be reached: it then can.
    bool mayReach(const QUrl& url, bool isFromHere) const;

    const WebEngineSetup setup;
    QSet<EnginePage*> pages; // they come and go by themselves

private:
    void openProfile();
    std::shared_ptr<QWebEngineProfile> guarded(std::shared_ptr<QWebEngineProfile> profile);
    void removeEarlierFolders() const;

    const std::unique_ptr<QWebEngineUrlRequestInterceptor> guard_;
    int generation_ = 0;
    ProfileRef profile_;
};

} // namespace vela
