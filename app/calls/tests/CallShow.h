#pragma once

#include "calls/CallPageSkin.h"
#include "calls/CallServiceLogin.h"
#include "calls/HYWebRTCOutputDestination.h"
#include "calls/HYWebRTCSource.h"
#include "callservice/tests/LocalCallService.h"
#include "data/UserDefaults.h"
#include "document/tests/DocumentTest.h"
#include "outputs/HYOutputDestinationManager.h"

namespace vela::testing {

// A small show and a call service.
struct CallShow : DocumentTest {
    LocalCallService local;
    Ref<HYDocument> show;

    void SetUp() override {
        DocumentTest::SetUp();
        UserDefaults::standard().setValue(CallServiceURLKey, local.address);
        show = blank();
        show->showController->showSettings->width = 640;
        show->showController->showSettings->height = 360;
        endTurn();
    }
    void TearDown() override {
        DocumentTest::TearDown();
        RTSRemoteCommunicator::cleanupSSL();
    }
    static bool eventually(const std::function<bool()>& condition) { return spinUntil(condition, 60'000); }
    static bool waits(const PartnerCall& call) {
        return eventually([&] { return call.status() == "Waiting for the partner."; });
    }
    Ref<HYWebRTCSource> addGuest() {
        const auto source = make<HYWebRTCSource>(show);
        source->setupAsNewSource();
        show->sourceRepository->insertSource(source);
        EXPECT_TRUE(waits(*source->call())) << qPrintable(source->call->status());
        return source;
    }
    Ref<HYWebRTCOutputDestination> addOutput() {
        const auto output = show->outputDestinationManager->addOutputDestination(
            *HYOutputDestinationTemplate::forClassName("HYWebRTCOutputDestination"));
        EXPECT_TRUE(eventually([&] { return output->isReadyToGoLive(); }));
        return std::static_pointer_cast<HYWebRTCOutputDestination>(output);
    }
};

} // namespace vela::testing
