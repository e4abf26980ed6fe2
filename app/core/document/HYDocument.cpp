#include "app/core/document/HYDocument.h"

#include "app/base/files/HYFileRepository.h"
#include "app/base/shell/diagnostics/HYDiagnostics.h"
#include "app/base/shell/events/Troubles.h"
#include "app/base/shell/windows/NMProgressController.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/audio/mixes/HYAudioMixConfiguration.h"
#include "app/core/document/DriftLog.h"
#include "app/core/document/HYDocumentController.h"
#include "app/core/document/RecentShows.h"
#include "app/core/document/ShowChanges.h"
#include "app/core/document/ShowClosing.h"
#include "app/core/document/ShowCommands.h"
#include "app/core/document/ShowQuestions.h"
#include "app/core/document/ShowReader.h"
#include "app/core/document/ShowRecovery.h"
#include "app/core/document/ShowSaver.h"
#include "app/core/engines/HYPreviewRenderingEngine.h"
#include "app/core/engines/HYProgramRenderingEngine.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/layers/sets/HYLayerSetManager.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/show/HYShowController.h"
#include "app/core/show/HYShowMetadata.h"
#include "app/core/show/HYShowSettings.h"
#include "app/core/show/ShowAttachment.h"
#include "app/core/sources/SourceKind.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/core/undo/DocumentUndo.h"
#include "platform/data/Files.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"
#include "platform/threads/MainThread.h"
#include "platform/threads/ThreadChecks.h"
#include "platform/ui/Alert.h"
#include "platform/ui/KeepAwake.h"
#include "platform/ui/Menu.h"

#include <QFileInfo>
#include <QStandardPaths>

namespace vela {

namespace {

constexpr double OpeningSteps = 24;

void step(const QString& text) {
    NMProgressController::sharedController().incrementProgressWithText(text);
}

} // namespace

// ---- Making

HYDocument::HYDocument() = default;

HYDocument::~HYDocument() = default;

void HYDocument::setup() {
    documentIsOpening = true;
    NMProgressController::sharedController().setMaximumProgress(OpeningSteps);
    const UndoDisabled noUndo(undo);
    step("Initializing show settings…");
    Show::setup();
    activity_ = keepAwake("Document is currently open", [weak = weakOf(this)] {
        if (const auto self = weak.lock(); self && hasDisplay())
            self->showController->troubles->tell(
                "awake", {.text = "Nothing here keeps the screens from going dark by themselves",
                          .advice = "Switch that off in the settings of the desktop."});
    });
    layers = make<LayerStack>(refOf(this));

    step("Creating audio mixer…");
    const auto audioDrift = std::make_shared<EngineDrift>();
    audioMixer = make<HYAudioGraph>(HYAudioGraph::Context{
        uniqueIdentifier(), showController->showSettings->audioSampleRate(), layers->layersController, audioDrift});
    audioMixer->masterMixConfiguration()->outputVolume = 1.0;
    makeRepositories();

    step("Creating program rendering engine…");
    programRenderingEngine = make<HYProgramRenderingEngine>(refOf(this));
    step("Creating preview rendering engine…");
    previewRenderingEngine = make<HYPreviewRenderingEngine>(videoSize(), refOf(this));
    outputDestinationManager = make<HYOutputDestinationManager>(make<HYOutputDestinationContext>(refOf(this)));
    layerSetManager = make<HYLayerSetManager>(refOf(this));
    commands_ = make<ShowCommands>(refOf(this));
    questions_ = std::make_unique<ShowQuestions>(refOf(this));
    saver_ = std::make_unique<ShowSaver>(*this);
    recovery_ = std::make_unique<ShowRecovery>(*this);
    changes_ = std::make_unique<ShowChanges>(*this);
    closing_ = std::make_unique<ShowClosing>(*this);
    driftLog_ = std::make_unique<DriftLog>(
        std::shared_ptr<EngineDrift>(programRenderingEngine, &programRenderingEngine->drift), audioDrift);
    addActions();
    makeAttachments();
}

void HYDocument::makeRepositories() {
    step("Creating file repository…");
    fileRepository = make<HYFileRepository>();
    if (const QString folder = UserDefaults::standard().stringValue("MediaFolderLocation"); !folder.isEmpty())
        fileRepository->mediaFolderURL = QUrl::fromLocalFile(pathWithoutTilde(folder));
    step("Creating layer repository…");
    ShowPackage::waitForTemplates();
    step("Creating filter repository…");
    sourceRepository = make<HYSourceRepository>(refOf(this));
    sourceRepository->uses.addHolder(layers);
    step("Creating device repository…");
}

void HYDocument::addActions() {
    addAction("saveDocument:", [this](auto&) { saveDocument(Save); });
    addAction("saveDocumentAs:", [this](auto&) { saveDocument(SaveAs); });
    addAction("saveDocumentTo:", [this](auto&) { saveDocument(SaveTo); });
    addAction(
        "revertDocumentToSaved:", [this](auto&) { revertDocumentToSaved(); },
        [this](MenuItem&) { return !fileURL().isEmpty() && (saver_->isOutdated() || hasUnsavedChanges()); });
    addAction("closeDocument:", [this](auto&) { requestClose(); });

    addAction("debugReportDriftMeasurement:", [this](auto&) { driftLog_->reportDriftMeasurement(); });
    addAction("debugResetDriftMeasurement:", [this](auto&) { driftLog_->resetDriftMeasurement(); });
    addAction("debugStartDriftLogging:", [this](auto&) {
        driftLog_->startDriftLogging(QStandardPaths::writableLocation(QStandardPaths::DesktopLocation));
    });
    addAction("debugStopDriftLogging:", [this](auto&) { driftLog_->stopDriftLogging(); });
    addAction("debugLogMixerInformation:", [this](auto&) { audioMixer->logInformation(); });
    addAction("debugShowHiddenSources:", [this](auto&) { sourceRepository->showHiddenSources(); });
    addAction("debugStreamingDisconnectRemotePeer:", [this](auto&) {
        for (const auto& output : outputDestinationManager->outputDestinations())
            for (const bool isOn : {true, false}) output->debugMode = isOn;
    });
}

Result<Ref<HYDocument>> HYDocument::withContentsOfURL(const QUrl& url) {
    return open(url, false);
}

Result<Ref<HYDocument>> HYDocument::withContentsOfTemplateURL(const QUrl& url) {
    return open(url, true);
}

Result<Ref<HYDocument>> HYDocument::open(const QUrl& url, bool isTemplate) {
    const ShowPackage package(url.toLocalFile());
    const auto document = make<HYDocument>();
    const UndoDisabled noUndo(document->undo);
    if (isTemplate) {
        document->creator = HYSourceOfCreation::DocumentTemplate;
    } else {
        document->fileURL = QUrl::fromLocalFile(package.path());
        document->fileRepository->documentDidChangeFileURL(document->fileURL());
        document->saver_->didOpen(package, package.fingerprint());
    }
    return document->read(package);
}

Result<Ref<HYDocument>> HYDocument::withRecoveryCopy(const RecoveryCopy& copy) {
    const auto document = make<HYDocument>();
    const UndoDisabled noUndo(document->undo);
    document->fileURL = copy.document;
    document->fileRepository->documentDidChangeFileURL(copy.document);
    document->fileRepository->takeOverCopies(copy.media);
    document->saver_->didOpen(ShowPackage(copy.document.toLocalFile()), copy.fingerprint);
    document->recovery_->takeOver(copy);
    document->isRecovered_ = true;
    return document->read(copy.package);
}

Result<Ref<HYDocument>> HYDocument::read(const ShowPackage& package) {
    auto stored = ShowReader(*this, package).read();
    if (!stored) {
        dispatch_async_to_main_if_needed([self = refOf(this)] { self->cleanup(); });
        return stored.error();
    }
    stored_ = std::move(*stored);
    // Older versions store the package's name when nobody has given the show one.
    if (auto& title = showController->showMetadata->title; title() == displayName()) title = QString();
    return refOf(this);
}

// ---- Running

void HYDocument::activate() {
    requireMainThread();
    if (isCleanedUp_ || std::exchange(isActive_, true)) return;
    const UndoDisabled noUndo(undo);
    followSetting("width", &HYDocument::updateVideoSize);
    followSetting("height", &HYDocument::updateVideoSize);
    followSetting("frameRate", &HYDocument::updateFrameRate);
    followSetting("audioSampleRate", &HYDocument::updateAudioSampleRate);
    for (const QString& name :
         {HYShowControllerShowStateDidChangeNotification, HYShowControllerOutputDestinationStateDidChangeNotification})
        observations_.push_back(NotificationCenter::shared().observe(
            this, name, showController.get(), [this](Notification&) { updateUseOfSettings(); },
            dispatch_async_to_main_if_needed));
    updateVideoSize();
    updateFrameRate();
    updateAudioSampleRate();
    startRenderingEngine();
    documentIsOpening = false;
    for (const auto& attachment : attachments()) attachment->activate();
    changes_->setStored(isRecovered_ ? std::nullopt : std::optional(changes_->gather()));
    if (!isRecovered_) saver_->goOn();
    recovery_->begin();
    Queue::main().async([self = refOf(this)] { // when its windows are there
        if (!self->isCleanedUp_) self->outputDestinationManager->restoreActivity();
    });
}

void HYDocument::showWindows() {
    if (isCleanedUp_ || !hasDisplay()) return;
    const UndoDisabled noUndo(undo);
    for (const auto& attachment : attachments()) attachment->showWindows();
    changes_->windowsWereShown();
}

void HYDocument::followSetting(const QString& key, void (HYDocument::*update)()) {
    observations_.push_back(showController->showSettings->observe(this, key, [this, update](const Change&) {
        dispatch_async_to_main_if_needed([self = refOf(this), update] {
            if (!self->isCleanedUp_) (*self.*update)();
        });
    }));
}

void HYDocument::updateVideoSize() {
    const QSize size = videoSize();
    programRenderingEngine->recalibrateWithSize(size);
    previewRenderingEngine->recalibrateWithSize(size);
    NotificationCenter::shared().post(HYDocumentVideoSizeDidChangeNotification, this, {{HYDocumentVideoSizeKey, size}});
}

void HYDocument::updateFrameRate() {
    programRenderingEngine->adjustFrameRate(frameRate());
    NotificationCenter::shared().post(HYDocumentFrameRateDidChangeNotification, this,
                                      {{HYDocumentFrameRateKey, toVariant(frameRate())}});
}

void HYDocument::updateAudioSampleRate() {
    const double rate = showController->showSettings->audioSampleRate();
    audioMixer->adjustSampleRate(rate);
    NotificationCenter::shared().post(HYDocumentSampleRateDidChangeNotification, this,
                                      {{HYDocumentSampleRateKey, rate}});
}

// Not even undo may open the cameras anew and rebuild the sound's graph on air, or give a stream another picture.
void HYDocument::updateUseOfSettings() {
    const auto& outputs = *outputDestinationManager;
    const auto settings = showController->showSettings;
    settings->areInUse =
        isOnAir(std::max({showController->showState(), outputs.recordState(), outputs.streamState(),
                          outputs.playoutState(), outputs.ndiSenderState(), outputs.webRTCOutputState()}));
    QList<Ref<Object>> inUse;
    if (settings->areInUse()) inUse.append(settings);
    for (const auto& output : outputs.toArray()) inUse += output->settingsInUse();
    undo->steps().protect(inUse);
}

void HYDocument::startRenderingEngine() {
    requireMainThread();
    programRenderingEngine->startRendering();
    previewRenderingEngine->startRendering();
}

void HYDocument::stopRenderingEngine() {
    requireMainThread();
    programRenderingEngine->stopRendering();
    previewRenderingEngine->stopRendering();
    velaLog(LogRendering, 3,
            QString::asprintf("Waiting for rendering engine to stop. Output:%d, Preview:%d",
                              programRenderingEngine->renderingIsRunning(),
                              previewRenderingEngine->renderingIsRunning()));
    const double deadline = hostSeconds() + 5;
    programRenderingEngine->waitUntilStopped(deadline - hostSeconds());
    previewRenderingEngine->waitUntilStopped(std::max(0.0, deadline - hostSeconds()));
}

Responder* HYDocument::nextResponder() const {
    return commands_.get();
}

void HYDocument::startShow() {
    requireMainThread();
    commands_->startShow();
}

void HYDocument::stopShow() {
    requireMainThread();
    commands_->stopShow();
}

// ---- Saving

void HYDocument::chooseWhereToSave(SaveOperation operation, std::function<void(const QUrl&)> chosen) {
    commands_->finalizeUserInput();
    const QUrl url = fileURL();
    if (!url.isEmpty() && operation == Save) return chosen(url);
    SavePanel panel;
    panel.title = operation == SaveTo ? "Save a Copy" : "Save";
    panel.allowedTypes = {ShowPackage::Type};
    panel.nameFieldStringValue = displayName() + (operation == SaveTo ? " Copy" : "");
    if (!url.isEmpty()) panel.folder = QFileInfo(url.toLocalFile()).path();
    questions_->choosePlace(panel, [chosen = std::move(chosen)](const QString& path) {
        chosen(path.isEmpty() ? QUrl() : QUrl::fromLocalFile(path));
    });
}

void HYDocument::saveDocument(SaveOperation operation, Answer then) {
    if (!then) then = [](bool) {};
    chooseWhereToSave(operation, [self = refOf(this), operation, then](const QUrl& url) {
        if (url.isEmpty() || self->isClosed()) return then(false);
        self->saver_->save(url, operation, [self, url, operation, then](const Result<void>& saved) {
            self->tellOfSaving(url, operation, saved, then);
        });
    });
}

void HYDocument::tellOfSaving(const QUrl& url, SaveOperation operation, const Result<void>& saved, const Answer& then) {
    if (saved && operation != SaveTo) RecentShows::note(isClosed() ? url : fileURL());
    if (saved || saved.error().is(PosixErrorDomain, ECANCELED)) return then(bool(saved));
    const QString name = ShowPackage(url.toLocalFile()).name();
    questions_->ask(
        {QStringLiteral("The document \"%1\" could not be saved.").arg(name), saved.error().localizedDescription()},
        [then](int) { then(false); });
}

void HYDocument::saveAsTemplate(const QUrl& url, const QString& description,
                                std::function<void(const Result<void>&)> then) {
    saver_->saveAsTemplate(url, description, std::move(then));
}

bool HYDocument::hasUnsavedChanges() const {
    return isActive_ && changes_->areThere();
}

bool HYDocument::isDocumentEdited() const {
    return hasUnsavedChanges() || !documentCanClose();
}

void HYDocument::revertDocumentToSaved() {
    askWhetherToRevert([self = refOf(this)](bool mayRevert) {
        if (mayRevert)
            HYDocumentController::sharedDocumentController().revertDocument(self, HYDocumentController::presentFailure);
    });
}

void HYDocument::askWhetherToRevert(Answer then) {
    closing_->ask(ShowClosing::Revert, [self = refOf(this), then = std::move(then)](bool mayRevert) {
        then(mayRevert && !self->isClosed());
    });
}

// ---- Closing

bool HYDocument::documentCanClose() const {
    return showController->showState() == HYLiveState::Off && namesOfLiveOutputs().isEmpty();
}

QStringList HYDocument::namesOfLiveOutputs() const {
    QStringList names;
    for (const auto& output : outputDestinationManager->toArray())
        if (output->isActive()) names.append(output->title());
    return names;
}

bool HYDocument::ignoresChanges() const {
    return showController->showSettings->ignoreChangesWhenClosingDocument() &&
           UserDefaults::standard().boolValue("HYUserDefaultsEnableKioskMode");
}

bool HYDocument::clearDocumentChangesIfAllowed() {
    if (!ignoresChanges()) return false;
    if (const auto manager = undoManager()) manager->removeAllActions();
    changes_->setStored(changes_->gather());
    return true;
}

void HYDocument::askWhetherToGoOffAir(Answer then) {
    const auto runs = [this](auto type) {
        return std::ranges::any_of(outputDestinationManager->outputDestinationsOfType(type),
                                   &HYOutputDestination::isActive);
    };
    Alert alert("The show is live.", "Closing the document ends it.", {"Continue Show", "Close Document"});
    if (runs(HYShowStateProvider::Recording) || runs(HYShowStateProvider::Stream)) {
        alert.messageText = "velaCast is currently recording or streaming.";
        alert.informativeText = "You are about to close the document while velaCast is recording or streaming a show. "
                                "This may render the currently running recording unusable.";
    } else if (showController->showState() == HYLiveState::Off) { // perhaps there are only headphones
        alert.messageText = "Outputs are still running.";
        alert.informativeText = "Closing the document stops them.";
    }
    if (const QStringList outputs = namesOfLiveOutputs(); !outputs.isEmpty())
        alert.informativeText.prepend("Live now: " + outputs.join(", ") + ".\n\n");
    alert.style = Alert::Critical;
    alert.defaultButton = alert.cancelButton = 0; // who came here by mistake presses Escape
    const auto answered = [then = std::move(then)](int answer) { then(answer == Alert::SecondButton); };
    questions_->ask(alert, answered, closing_.get());
}

bool HYDocument::hasToAskBeforeClosing() const {
    return !isCleanedUp_ && (saver_->isSaving() || !documentCanClose() || (hasUnsavedChanges() && !ignoresChanges()));
}

void HYDocument::canCloseDocument(Answer then, bool isQuitting) {
    closing_->ask(isQuitting ? ShowClosing::Quit : ShowClosing::Close, std::move(then));
}

void HYDocument::requestClose(Answer then) {
    canCloseDocument([self = refOf(this), then = std::move(then)](bool mayClose) {
        if (mayClose) self->close();
        if (then) then(mayClose);
    });
}

void HYDocument::close() {
    requireMainThread();
    if (isCleanedUp_) return;
    const auto self = refOf(this);
    QVariantMap counts{{"LayerCount", int(layers->layers().size())}};
    const auto count = [&](const QString& kind) { counts.insert(kind, counts.value(kind).toInt() + 1); };
    for (const auto& source : sourceRepository->sources()) count(SourceKind::classNameOf(*source));
    for (const auto& output : outputDestinationManager->toArray()) count(output->kind().representedType);
    for (const auto& attachment : attachments()) std::ranges::for_each(attachment->usedKinds(), count);
    HYDiagnostics::shared().reportEventWithName("DocumentClosed", counts);
    cleanup();
    HYDocumentController::sharedDocumentController().removeDocument(self);
    Queue::main().async([self] {}); // one of its windows may be calling
}

void HYDocument::cleanup() {
    requireMainThread();
    if (std::exchange(isCleanedUp_, true)) return;
    observations_.clear();
    undo->close();
    NotificationCenter::shared().post(HYDocumentWillCloseNotification, this);
    documentIsClosing = true;
    outputDestinationManager->stopForGood();        // first, so that pictures and sound end together
    const bool isWritten = saver_->finishWriting(); // its media must stay until then
    stopRenderingEngine();
    cancelAllDelayed(this);
    driftLog_->stopDriftLogging();
    for (const auto& attachment : attachments()) attachment->cleanup();
    layerSetManager->cleanup();
    layers->cleanup();
    programRenderingEngine->cleanup();
    previewRenderingEngine->cleanup();
    sourceRepository->cleanup();
    fileRepository->close(recovery_->end() || !isWritten);
    outputDestinationManager->cleanup();
    showController->cleanup();
    audioMixer->cleanup();
    activity_.reset();
}

} // namespace vela
