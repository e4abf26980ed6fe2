// How remote control takes part in the life of the application.
#include "app/base/shell/LaunchSteps.h"
#include "app/base/shell/Openers.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/LayerStack.h"
#include "app/remote/HYHTTPSecurityProvider.h"
#include "app/remote/HYHTTPServer.h"
#include "app/remote/RemoteControlAlerts.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/MainThread.h"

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
                      addURLOpener("api", [](const QUrl& url) { HYHTTPServer::shared().handleURL(url); });

} // namespace

} // namespace vela
