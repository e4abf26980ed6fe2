#include "app/kinds/streaming/services/PublicURLSubmission.h"

#include "app/kinds/streaming/services/HYStreamingService.h"
#include "libs/accounts/NMAccountManager.h"
#include "libs/networking/NMHTTPFormPost.h"
#include "libs/networking/NMOnlineDefaults.h"
#include "platform/net/HttpClient.h"
#include "platform/threads/Log.h"

namespace vela {

void submitPublicStreamingURLNow(HYStreamingService& service) {
    const QString publicURL = service.streamRTMPSettings->broadcastServerUrlString;
    if (!service.submitPublicURL() || service.publicURLHasBeenSubmitted() || publicURL.isEmpty()) return;
    const auto account = NMAccountManager::shared().accountsFor(NMWebServiceProvider::nembaConnect).value(0);
    if (!account) return;

    const QByteArray form = "feedbacktype=com.nemba.feedback.publicURLsubmission&" +
                            NMHTTPFormPost::formDataForDictionary({{"answer2", account->identifier()},
                                                                   {"answer3", account->userName()},
                                                                   {"answer4", account->email()},
                                                                   {"answer5", publicURL},
                                                                   {"answer6", "N/A"}});
    service.publicURLHasBeenSubmitted = true;
    Queue::global().async([form] {
        const auto answer =
            sendRequestAndWait({.url = NMOnlineDefaults::sharedOnlineDefaults().URLForKey(NMFeedbackAssistantFormURL),
                                .method = "POST",
                                .headers = {{"Content-Type", "application/x-www-form-urlencoded"}},
                                .body = form,
                                .timeout = Seconds(30),
                                .ignoresCaches = true});
        if (!answer) velaLog(LogStreaming, 1, "Error submitting public URL: " + answer.error().localizedDescription());
    });
}

} // namespace vela
