#include "app/kinds/streaming/HardwareEncoderCheck.h"

#include "app/base/shell/LaunchSteps.h"
#include "app/core/document/HYDocumentController.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/show/HYShowController.h"
#include "app/kinds/streaming/HYStreamWriterOutputDestination.h"
#include "libs/cardencoder/CheckedCards.h"
#include "libs/mediawriters/rtmp/NMMORTMPWriter.h"
#include "platform/data/UserDefaults.h"

#include <atomic>
#include <map>

namespace vela {

namespace {

constexpr Seconds betweenLooks(3), openingTime(30);

bool isStreamOrRecording(const Ref<HYOutputDestination>& output) {
    return output->outputType() == HYShowStateProvider::Stream ||
           output->outputType() == HYShowStateProvider::Recording;
}

// Has the graphics cards checked for each kind of stream that a show is set up for, while nothing is on air.
void checkForStreams() {
    static const Queue queue(QStringLiteral("HardwareEncoders"), Queue::Serial, Queue::Quality::Utility);
    using Kind = std::tuple<QSize, int64_t, int64_t, double, double, QString>;
    static std::vector<Kind> checked;
    static std::atomic<bool> isChecking = false; // one at a time: a show may be on air before the next begins
    // Never started: it takes the settings of one stream after the other.
    static const auto writer =
        NMMORTMPWriter::create(Granted<QUrl>::ofProgram(QUrl("rtmp://localhost/none/none"))).value();
    const bool mayTry = mayTryGraphicsCards(); // at each look, as that notes which shows have opened
    if (!mayTry || isChecking || isHardwareEncoderDisabled()) return;
    for (const auto& document : HYDocumentController::sharedDocumentController().documents()) {
        for (const auto& output : document->outputDestinationManager->toArray()) {
            const auto stream = std::dynamic_pointer_cast<HYStreamWriterOutputDestination>(output);
            const auto service = stream ? stream->streamSettings()->selectedStreamingService() : nullptr;
            if (!service) continue;
            service->streamAdvancedSettings()->videoDataSettings()->configureWriter(*writer);
            const VideoEncoderSettings& video = writer->videoEncoderSettings();
            const Kind kind(writer->videoFormatDescription()->dimensions, video.averageBitRate, video.constantBitRate,
                            video.maxKeyFrameIntervalDuration, video.expectedFrameRate, video.profileLevel);
            if (std::ranges::find(checked, kind) != checked.end()) continue;
            checked.push_back(kind);
            isChecking = true;
            return queue.async([] {
                writer->checkHardwareEncoder();
                isChecking = false;
            });
        }
    }
}

const bool provided =
    LaunchSteps::provide(
        "HardwareEncoders",
        [] { static const Timer looking(Queue::main(), betweenLooks, checkForStreams, betweenLooks, Seconds(1)); }) &&
    LaunchSteps::provide("KeepChanges", giveUpChecks) && LaunchSteps::provide("StopOutputs", giveUpChecks);

} // namespace

// A projector that goes on with its show is on from the moment when that opens, so there would never be another one.
// Nothing of the shows that were open before may be on air then, and while one is read nobody knows what it will begin.
bool mayTryGraphicsCards(Clock::time_point now) {
    static std::map<std::weak_ptr<HYDocument>, Clock::time_point, std::owner_less<>> openings;
    std::erase_if(openings, [](const auto& opening) { return opening.first.expired(); });
    const auto& controller = HYDocumentController::sharedDocumentController();
    const auto documents = controller.documents();
    for (const Ref<HYDocument>& document : documents) openings.try_emplace(document, now);
    if (controller.isOffAir()) return true;
    const auto isOpening = [now](const Ref<HYDocument>& document) { return now - openings[document] < openingTime; };
    const auto isUndisturbed = [isOpening](const Ref<HYDocument>& document) {
        const auto outputs = document->outputDestinationManager->toArray();
        return document->showController->showState() == HYLiveState::Off &&
               std::ranges::none_of(outputs, [isNew = isOpening(document)](const auto& output) {
                   return output->isActive() && (!isNew || isStreamOrRecording(output));
               });
    };
    return std::ranges::any_of(documents, isOpening) && std::ranges::all_of(documents, isUndisturbed);
}

bool isHardwareEncoderDisabled() {
    return UserDefaults::standard().boolValue("DisableH264HardwareEncoder");
}

} // namespace vela
