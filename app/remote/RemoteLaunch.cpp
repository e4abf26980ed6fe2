// How remote control takes part in the life of the application.
#include "app/base/shell/LaunchSteps.h"
#include "app/base/shell/Openers.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/LayerStack.h"
#include "app/remote/HYHTTPSecurityProvider.h"
#include "app/remote/HYHTTPServer.h"
#include "app/remote/RemoteControlAlerts.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Alert.h"

namespace vela {

namespace {

void warnOfAutomationOnce(Notification& added) {
    static bool hasWarned = false;
    const auto layers = fromVariant<QList<Ref<HYVideoLayer>>>(added.userInfo.value(HYDocumentLayerUserInfoKey));
    const bool hasAutomation = layers && std::ranges::any_of(*layers, [](const Ref<HYVideoLayer>& layer) {
                                   return layer->compositionIdentifier() == "com.nemba.velacast.layer.automation";
                               });
    if (hasAutomation && !HYHTTPServer::shared().isEnabled() && !std::exchange(hasWarned, true))
        showAutomationMissingHTTPAccessWarning();
}

// Web pages and mails hold links, too, and without a password nothing tells those from the user's own.
void followLink(const QUrl& url) {
    static const QString maySteerKey = QStringLiteral("HYLinksMaySteerShows");
    static bool isAsking = false;
    HYHTTPServer& server = HYHTTPServer::shared();
    if (!HYHTTPSecurityProvider::shared().isOpen() || UserDefaults::standard().boolValue(maySteerKey))
        return server.handleURL(url);
    if (!server.isRunning || std::exchange(isAsking, true)) return;
    Alert alert(
        "May links steer your shows?",
        QStringLiteral("A link was opened that wants \"%1\". It may stand in a web page or a mail of somebody else.\n\n"
                       "If you allow it, all links may from now on. With a password for remote control only those may "
                       "that have it.")
            .arg(url.fileName()),
        {"Don't Allow", "Allow"});
    alert.setDefaultButtonIndex(0, 0);
    alert.beginSheet(nullptr, [url](int answer, bool) {
        isAsking = false;
        if (answer != Alert::SecondButton) return;
        UserDefaults::standard().setValue(maySteerKey, true);
        HYHTTPServer::shared().handleURL(url);
    });
}

// Whether there is a password may not be known yet. The links keep their order.
void followLinkWhenItIsKnown(const QUrl& url) {
    static const auto& waiting = *new Queue(QStringLiteral("Links to remote control"));
    waiting.async([url, &security = HYHTTPSecurityProvider::shared()] {
        security.waitUntilRead();
        Queue::main().async([url] { followLink(url); });
    });
}

void launch() {
    HYHTTPServer::shared();
    static const auto* token [[maybe_unused]] = new Token(NotificationCenter::shared().observe(
        HYDocumentDidAddLayersNotification, warnOfAutomationOnce, dispatch_async_to_main_if_needed));
}

void quit() {
    HYHTTPServer::shared().cleanup();
    HYHTTPSecurityProvider::finishWriting();
}

const bool provided = LaunchSteps::provide("HTTPServer", launch) && LaunchSteps::provide("CloseDocuments", quit) &&
                      addURLOpener("api", followLinkWhenItIsKnown);

} // namespace

} // namespace vela
