#pragma once

#include "app/core/document/HYDocument.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/show/HYShowController.h"
#include "app/core/show/HYShowSettings.h"
#include "app/core/undo/DocumentUndo.h"
#include "app/kinds/streaming/HYStreamWriterOutputDestination.h"
#include "app/kinds/streaming/services/HYStreamingServicesManager.h"
#include "libs/accounts/NMAccountManager.h"
#include "platform/object/NotificationCenter.h"
#include "platform/testing/Testing.h"

#include <gmock/gmock.h>

namespace vela::testing {

inline Ref<NMAccount> accountOf(NMWebServiceProvider provider, const QString& userName, const QString& identifier) {
    const auto account = make<NMAccount>(provider, QUuid::createUuid());
    account->userName = userName;
    account->identifier = identifier;
    return account;
}

// A platform that answers when the test says so.
class SlowPlatform : public HYStreamingService {
public:
    static constexpr auto provider = NMWebServiceProvider::singularLive;
    using HYStreamingService::HYStreamingService;
    QString name() const override { return "Slow"; }
    QString identifier() const override { return uniqueStreamingIdentifierWithAccount(); }
    QString sortKey() const override { return "S"; }
    QList<Reach> reaches() const override { return reachesOfAccount(); }
    bool readyForStreaming() const override { return true; }
    void prepareForStreamingAutomaticReconnect(bool isReconnect, std::function<void(const Error&)> done) override {
        calls.append(isReconnect ? "prepare again" : "prepare");
        prepared = done;
    }
    void endStreamWithPendingReconnect(bool isPending, std::function<void(const Error&)> done) override {
        calls.append(isPending ? "pause" : "end");
        Queue::global().async([done] { done({}); });
    }

    QStringList calls;
    std::function<void(const Error&)> prepared;
};
inline const bool slowPlatformIsAdded = addStreamingServiceKind<SlowPlatform>(SlowPlatform::provider);

// A small show with a stream output.
struct StreamTest : ::testing::Test {
    using Output = HYStreamWriterOutputDestination;

    StreamTest() {
        show->undoManager()->setGroupsByEvent(false);
        show->showController->showSettings->width = 320;
        show->showController->showSettings->height = 180;
        output = std::static_pointer_cast<Output>(outputs->addOutputDestination(
            *HYOutputDestinationTemplate::forTypeIdentifier("com.nemba.velaCast.outputDestination.liveStreaming")));
    }
    ~StreamTest() override {
        show->cleanup();
        accounts.clear();
        EXPECT_TRUE(HYOutputDispatcher::waitUntilAllWritersAreClosed(Seconds(30)));
    }
    Ref<HYStreamWriterOutputDestinationSettings> settings() const { return output->streamSettings(); }
    Ref<HYStreamRTMPSettings> rtmp() const { return settings()->selectedStreamingService->streamRTMPSettings; }
    Ref<SlowPlatform> selectPlatform() {
        accounts = {accountOf(SlowPlatform::provider, "ann", "A-1234567890")};
        settings()->updateStreamingServices();
        settings()->selectedStreamingService = settings()->streamingServices.at(1);
        return std::static_pointer_cast<SlowPlatform>(settings()->selectedStreamingService());
    }

    HYStreamingServicesManager& services = HYStreamingServicesManager::shared();
    ListProperty<Ref<NMAccount>>& accounts = NMAccountManager::shared().accounts;
    const Ref<HYDocument> show = make<HYDocument>();
    const Ref<HYOutputDestinationManager> outputs = show->outputDestinationManager;
    Ref<Output> output;
};

} // namespace vela::testing
