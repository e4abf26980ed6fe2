#include "app/kinds/social/source/views/FacebookTargetMenu.h"

#include "app/base/shell/diagnostics/HYDiagnostics.h"
#include "app/base/shell/network/ReachabilityService.h"
#include "app/base/shell/preferences/SS_PreferencePaneProtocol.h"
#include "libs/networking/SupportAdvice.h"
#include "libs/social/facebook/NMFacebookSocialSourceAPIClient.h"
#include "platform/net/HttpClient.h"
#include "platform/ui/Alert.h"

namespace vela {

namespace {

using namespace NMFacebookSocialSourceAPIClient;
using Configuration = HYSocialSourceServiceFacebook::Configuration;

FacebookTargetMenu liveCommentsTargetMenuItems(const QList<OwnedLiveVideos>& owners) {
    FacebookTargetMenu items;
    for (const OwnedLiveVideos& owner : owners) {
        if (owner.second.isEmpty()) continue;
        if (&owner != &owners.first()) items.append(FacebookTargetItem{});
        items.append({owner.first});
        for (const LiveVideo& video : owner.second) items.append({"    " + video.title, video, true});
    }
    return items;
}

FacebookTargetMenu pageLikesTargetMenuItems(const QList<Page>& pages) {
    FacebookTargetMenu items;
    for (const Page& page : pages) items.append({page.name, page, true});
    return items;
}

ValueStream<FacebookTargetMenu> targetMenuBuilder(Configuration::Kind kind, const NMFacebookUserAccount& account) {
    if (kind == Configuration::liveCommentsAndReactions)
        return getLiveVideos(account).map(&liveCommentsTargetMenuItems);
    if (kind == Configuration::pageLikes) return getPages(account).map(&pageLikesTargetMenuItems);
    return ValueStream<FacebookTargetMenu>::just({});
}

FacebookTargetMenu processTargetMenuItems(FacebookTargetMenu items) {
    if (items.isEmpty()) items.append({"No Targets Found for User"});
    items.append(FacebookTargetItem{});
    items.append({"Custom ID", QString(), true});
    return items;
}

void displayError(const Error& error) {
    Alert(QStringLiteral("The Facebook social source has encountered an error while loading data from the Facebook "
                         "API. (Code %1: %2)")
              .arg(QString::number(error.code()), error.localizedDescription()),
          "Please make sure that your accounts are set up correctly and try again." +
              supportAdvice(" If the problem persists, contact %1."),
          {"Cancel", "Show Accounts"})
        .beginSheet(nullptr, [](int response, bool) {
            if (response == Alert::SecondButton) selectPrefPane("HYPrefsAccounts");
        });
}

FacebookTargetMenu menuAfter(const Error& error) {
    if (error.code() == UrlErrorNotConnectedToInternet) return {{"Not Connected to Internet"}};
    HYDiagnostics::shared().reportError(error);
    Queue::main().async([error] { displayError(error); });
    return {};
}

} // namespace

ValueStream<FacebookTargetMenu> fetchTargetsForContentType(Configuration::Kind kind,
                                                           const NMFacebookUserAccount& account) {
    return retryOnBecomesReachable<FacebookTargetMenu>(targetMenuBuilder(kind, account), menuAfter,
                                                       DefaultReachabilityService::instance())
        .map(&processTargetMenuItems)
        .on(Queue::main());
}

} // namespace vela
