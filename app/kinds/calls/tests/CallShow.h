#pragma once

#include "app/core/document/tests/DocumentTest.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/kinds/calls/CallPageSkin.h"
#include "app/kinds/calls/CallServiceLogin.h"
#include "app/kinds/calls/HYWebRTCOutputDestination.h"
#include "app/kinds/calls/HYWebRTCSource.h"
#include "libs/callroom/callservice/tests/LocalCallService.h"
#include "platform/data/UserDefaults.h"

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
    template <class Guest = HYWebRTCSource> Ref<Guest> addGuest() {
        const auto source = make<Guest>(show);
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
