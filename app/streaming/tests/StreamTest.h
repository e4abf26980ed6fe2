#pragma once

#include "document/HYDocument.h"
#include "object/NotificationCenter.h"
#include "outputs/HYOutputDestinationManager.h"
#include "show/HYShowController.h"
#include "show/HYShowSettings.h"
#include "streaming/HYStreamWriterOutputDestination.h"
#include "streaming/services/HYStreamingServicesManager.h"
#include "testing/Testing.h"
#include "undo/DocumentUndo.h"

#include <gmock/gmock.h>

namespace vela::testing {

// A platform that answers when the test says so.
class SlowPlatform : public HYStreamingService {
public:
    static constexpr int provider = 99;
    using HYStreamingService::HYStreamingService;
    QString name() const override { return "Slow"; }
    QString identifier() const override { return uniqueStreamingIdentifierWithAccount(); }
    QString sortKey() const override { return "S"; }
    bool readyForStreaming() const override { return true; }
    void prepareForStreamingAutomaticReconnect(bool isReconnect, std::function<void(bool)> done) override {
        calls.append(isReconnect ? "prepare again" : "prepare");
        // Kept instead of called; preparing again replaces the callback of the time before.
        prepared = done;
    }
    void endStreamWithPendingReconnect(bool isPending, std::function<void(const Error&)> done) override {
        calls.append(isPending ? "pause" : "end");
        // Answers from another queue, so done does not run inside this call.
        Queue::global().async([done] { done({}); });
    }
    static StreamingAccount accountOf(const QString& uuid, const QString& username) {
        return {uuid, provider, "Slow", username, uuid + "-1234567890"};
    }

    QStringList calls;
    std::function<void(bool)> prepared;
};
// Being inline, it is one variable however many sources include this header, and the kind is added
// once.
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
        // The manager is shared by all tests in the process, so the accounts have to go, and the
        // writers get 30 seconds to close before the next test.
        show->cleanup();
        services.setAccounts({});
        EXPECT_TRUE(HYOutputDispatcher::waitUntilAllWritersAreClosed(Seconds(30)));
    }
    Ref<HYStreamWriterOutputDestinationSettings> settings() const { return output->streamSettings(); }
    Ref<HYStreamRTMPSettings> rtmp() const { return settings()->selectedStreamingService->streamRTMPSettings; }
    Ref<SlowPlatform> selectPlatform() {
        services.setAccounts({SlowPlatform::accountOf("A", "ann")});
        settings()->updateStreamingServices();
        // Place 0 belongs to the custom server, so the only account's service is at 1.
        settings()->selectedStreamingService = settings()->streamingServices.at(1);
        return std::static_pointer_cast<SlowPlatform>(settings()->selectedStreamingService());
    }

    HYStreamingServicesManager& services = HYStreamingServicesManager::shared();
    const Ref<HYDocument> show = make<HYDocument>();
    const Ref<HYOutputDestinationManager> outputs = show->outputDestinationManager;
    Ref<Output> output;
};

} // namespace vela::testing
