#include "platform/threads/Waits.h"

#include "platform/threads/Log.h"
#include "platform/threads/MainTurn.h"
#include "platform/threads/ThreadChecks.h"

#include <ranges>

namespace vela {

namespace {

constexpr Seconds longestWait(0.2); // before people take it for a fault

// Who may hold up the main thread for longer, and when people meet that: while a disk is busy or slow, keys, windows
// and remote control stick then, and web pages on air stand still. Whoever mends one takes it out.
constexpr struct {
    std::string_view functions, when;
} knownWaits[] = {
    {"HYRecordingManager::setup", "the program starts: for each recent recording"},
    {"HYImageVideoSource::loadImageFromFileReference",
     "a picture is added, and after each save, for all those that the show has taken in"},
    {"isReadableFile HYFileReference::fileSize HYFileReference::pathToRead HYFileReference::checkFileStatus "
     "presenceOfCopy",
     "a film or picture is added, pasted or looked at in its settings"},
    {"typeIdentifierOfFile tracksOf HYAddMediaLargeFiles::isCopyProblematicForFiles",
     "files are dragged or added: for each of them"},
    {"iconForFile", "a card, menu or field shows the icon of a file"},
    {"LXAudioWaveformBuffer::LXAudioWaveformBuffer assetAt PreviewPlayer::hasSound", "a film's range is to be set"},
    {"HYParameterFilePathViewController::choose HYParameterFilePathViewController::reveal openFile revealFiles",
     "a file is to be chosen, or shown on the desktop"},
    {"pathFromRemoteControl checkWritable isNamedBy", "a phone or script names a file"},
    {"HYDocumentController::loadOnce isSameItem", "a show is opened, or asked for by its file"},
    {"ShowEngine::waitUntilStopped ShowRecovery::finishWriting ShowSaver::finishWriting",
     "a show is closed while another one is on air"},
};

bool isKnown(const std::source_location& place) {
    const std::string_view caller = place.function_name();
    for (const auto& known : knownWaits)
        for (const auto function : std::views::split(known.functions, ' '))
            if (caller.find("::" + std::string(function.begin(), function.end()) + '(') != caller.npos) return true;
    return false;
}

} // namespace

void mayWait(Seconds atMost, std::source_location place) {
    if (atMost <= longestWait || !MainTurn::isUnderWay()) return;
    const QString promise =
        QStringLiteral("more patience than the main thread has: %1 s").arg(atMost.count(), 0, 'f', 1);
    if (qEnvironmentVariableIsSet("VELA_LIST_BROKEN_PROMISES"))
        velaLog(LogGeneral, 1, QStringLiteral("%1 wants %2").arg(place.function_name(), promise));
    else
        requirePromise(isKnown(place), qPrintable(promise), place);
}

} // namespace vela
