#include "app/core/outputs/HYOutputDestinationManager.h"

#include "app/core/show/HYShowController.h"
#include "app/core/show/Show.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/core/undo/DocumentUndo.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Log.h"
#include "platform/threads/ThreadChecks.h"

#include <algorithm>

namespace vela {

namespace {

const std::pair<const char*, const char*> olderOutputs[] = {
    {"recordSettings", "HYFileWriterOutputDestination"},      {"streamSettings", "HYStreamWriterOutputDestination"},
    {"playbackSettings", "HYPlayoutWriterOutputDestination"}, {"ndiSenderSettings", "HYNDIWriterOutputDestination"},
    {"fullscreenSettings", "HYFullscreenOutputDestination"},  {"webRTCOutputSettings", "HYWebRTCOutputDestination"}};

const HYOutputDestinationTemplate* kindOf(const QVariantMap& stored) {
    const auto* kind = HYOutputDestinationTemplate::forClassName(stringValue(stored["type"]).value_or(QString()));
    if (kind) return kind;
    return HYOutputDestinationTemplate::forTypeIdentifier(stringValue(stored["typeIdentifier"]).value_or(QString()));
}

// A removed output in the undo. It is ended when its step is forgotten without having brought it back.
class RemovedOutput {
public:
    explicit RemovedOutput(const Ref<HYOutputDestination>& output) : output_(output) {}
    RemovedOutput(const RemovedOutput&) = delete;
    ~RemovedOutput() {
        if (output_) Queue::main().async([output = output_] { output->cleanup(); }); // not from within the undo
    }
    Ref<HYOutputDestination> take() { return std::exchange(output_, nullptr); }

private:
    Ref<HYOutputDestination> output_;
};

} // namespace

void HYOutputDestinationManager::setup() {
    if (const auto show = context_->document(); show && show->sourceRepository)
        show->sourceRepository->uses.addHolder(refOf(this), SourceUses::Holder::Outputs);
}

void HYOutputDestinationManager::cleanup() {
    requireMainThread();
    removeAll();
    context_->cleanup();
}

Ref<HYOutputDestination> HYOutputDestinationManager::outputDestinationForUUID(const QString& uuid) const {
    const QUuid wanted(uuid);
    for (const auto& output : toArray())
        if (QUuid(output->uuid()) == wanted) return output;
    return nullptr;
}

HYOutputDestinationManager::Outputs HYOutputDestinationManager::outputDestinationsOfType(OutputType type) const {
    Outputs found = toArray();
    found.removeIf([type](const auto& output) { return output->outputType() != type; });
    return found;
}

bool HYOutputDestinationManager::outputDestinationsAreLiveWithType(OutputType type) const {
    return std::ranges::any_of(outputDestinationsOfType(type), &HYOutputDestination::isLive);
}

bool HYOutputDestinationManager::outputDestinationsAreReadyToGoLiveWithType(OutputType type) const {
    return std::ranges::any_of(outputDestinationsOfType(type), &HYOutputDestination::canBegin);
}

QVariant HYOutputDestinationManager::getValueOfProperty(unsigned property, unsigned outputType) const {
    const Outputs outputs = outputDestinationsOfType(OutputType(outputType));
    switch (property) {
    case HYShowStateProvider::HighestLiveState: {
        HYLiveState highest = HYLiveState::Off;
        for (const auto& output : outputs) highest = std::max(highest, output->liveState());
        return int(highest);
    }
    case HYShowStateProvider::StartsWithShow:
        return std::ranges::any_of(outputs, &HYOutputDestination::shouldStartOnBatchStart);
    case HYShowStateProvider::StopsWithShow:
        return std::ranges::any_of(outputs, &HYOutputDestination::shouldStopOnBatchEnd);
    default:
        return {};
    }
}

bool HYOutputDestinationManager::hasOutputDestinationsRequestingUserAttention() const {
    return std::ranges::any_of(toArray(), [](const auto& output) { return output->troubles->callsForUser(); });
}

QList<HYSourceUse> HYOutputDestinationManager::uses(const Ref<HYSource>& source) const {
    QList<HYSourceUse> all;
    for (const auto& output : toArray()) all += output->uses(source);
    return all;
}

static const QString runsOn = QStringLiteral("runs on"); // a subject of troubles

static void tellThatItRunsOn(HYOutputDestination& output) {
    output.troubles->tell(runsOn, {.text = output.kind().runsOnText, .advice = "It is not set to stop with the show."});
}

// Leaves alone what the operator has started, or stopped, by hand before.
void HYOutputDestinationManager::startAll() {
    requireMainThread();
    for (const auto& output : toArray())
        if (output->isWanted())
            output->troubles->withdraw(runsOn);
        else if (output->shouldStartOnBatchStart())
            output->start();
}

void HYOutputDestinationManager::stopAll() {
    requireMainThread();
    for (const auto& output : toArray())
        if (output->isWanted()) output->shouldStopOnBatchEnd() ? output->stop() : tellThatItRunsOn(*output);
}

void HYOutputDestinationManager::stopForGood() {
    requireMainThread();
    for (const auto& output : toArray()) output->leaveShow();
}

void HYOutputDestinationManager::restoreActivity() {
    for (const auto& output : toArray()) output->restoreActivity();
}

Ref<HYOutputDestination> HYOutputDestinationManager::addOutputDestination(const HYOutputDestinationTemplate& kind,
                                                                          const QString& title, int index) {
    requireMainThread();
    const auto output = makeOutput(kind, title.isEmpty() ? QVariantMap() : QVariantMap{{"title", title}});
    if (const auto show = context_->document(); show && kind.prepare) {
        const UndoDisabled undoDisabled(show->undo);
        kind.prepare(*output);
    }
    insert(output, index, QStringLiteral("Add Output Destination"));
    return output;
}

Ref<HYOutputDestination>
HYOutputDestinationManager::duplicateOutputDestination(const Ref<HYOutputDestination>& output) {
    requireMainThread();
    const auto copy = makeOutput(output->kind(), output->dictionaryForDuplicate());
    const auto isHeldBack = [this](const Reach& reach) { return reach.isHeldBack(context_->document()); };
    if (std::ranges::any_of(output->storedReaches(), isHeldBack)) copy->cameWithShow();
    insert(copy, outputs_.indexOf(output) + 1, QStringLiteral("Duplicate Output Destination"));
    return copy;
}

void HYOutputDestinationManager::removeOutputDestination(const Ref<HYOutputDestination>& output) {
    requireMainThread();
    remove(output, QStringLiteral("Remove Output Destination"));
}

void HYOutputDestinationManager::moveOutputDestination(const Ref<HYOutputDestination>& output, int index) {
    requireMainThread();
    Outputs outputs = toArray();
    const int before = int(outputs.indexOf(output));
    if (index < 0 || index >= outputs.size()) index = int(outputs.size()) - 1;
    if (before < 0 || before == index) return;
    outputs.move(before, index);
    outputs_ = outputs;
    registerUndo(QStringLiteral("Move Output Destination"),
                 [output, before](auto& manager) { manager.moveOutputDestination(output, before); });
    post(HYOutputDestinationManagerContentDidChangeNotification);
}

Ref<HYOutputDestination> HYOutputDestinationManager::makeOutput(const HYOutputDestinationTemplate& kind,
                                                                const QVariantMap& stored) const {
    std::optional<UndoDisabled> undoDisabled;
    if (const auto show = context_->document()) undoDisabled.emplace(show->undo);
    const auto output = kind.make(context_);
    if (!stored.isEmpty()) output->restoreFromDictionaryRepresentation(stored);
    return output;
}

// The undo keeps the output itself, so that earlier and later steps still find its settings.
void HYOutputDestinationManager::insert(const Ref<HYOutputDestination>& output, int index, const QString& actionName) {
    for (const Reach& reach : output->storedReaches()) reach.wasEntered(context_->document());
    attach(output, index);
    registerUndo(actionName, [output, actionName](auto& manager) {
        if (!output->isActive()) return manager.remove(output, actionName);
        manager.post(HYDocumentDidKeepOutputDestinationNotification, output);
    });
    post(HYDocumentDidAddOutputDestinationNotification, output);
    post(HYOutputDestinationManagerContentDidChangeNotification);
}

void HYOutputDestinationManager::remove(const Ref<HYOutputDestination>& output, const QString& actionName) {
    const auto kept = output; // the argument may be the list's own reference
    const int index = outputs_.indexOf(kept);
    if (index < 0) return;
    detach(kept);
    registerUndo(actionName, [removed = std::make_shared<RemovedOutput>(kept), index, actionName](auto& manager) {
        manager.insert(removed->take(), index, actionName);
    });
    post(HYOutputDestinationManagerContentDidChangeNotification);
}

void HYOutputDestinationManager::attach(const Ref<HYOutputDestination>& output, int index) {
    outputs_.insert(index, output);
    auto& tokens = observations_[output.get()];
    tokens.push_back(output->liveState.observe(this, [this, output = output.get()](HYLiveState) {
        if (!output->isActive()) output->troubles->withdraw(runsOn);
        updateLiveStates();
    }));
    for (const char* option : {"settings.startOnShowStart", "settings.stopOnShowEnd"})
        tokens.push_back(output->observe(this, option, [this](const Change&) {
            tellShow(HYShowControllerOutputDestinationStartStopOptionsDidChangeNotification);
        }));
    output->joinShow();
    tellShow(HYShowControllerOutputDestinationStartStopOptionsDidChangeNotification);
}

void HYOutputDestinationManager::detach(const Ref<HYOutputDestination>& output) {
    output->leaveShow();
    post(HYDocumentWillRemoveOutputDestinationNotification, output);
    observations_.erase(output.get());
    outputs_.removeOne(output);
    updateLiveStates();
    tellShow(HYShowControllerOutputDestinationStartStopOptionsDidChangeNotification);
}

void HYOutputDestinationManager::removeAll() {
    requireMainThread();
    for (const auto& output : toArray()) {
        detach(output);
        output->cleanup();
    }
}

void HYOutputDestinationManager::registerUndo(const QString& actionName,
                                              std::function<void(HYOutputDestinationManager&)> undo) {
    const auto undoManager = context_->undoManager();
    if (!undoManager) return;
    undoManager->registerUndo(refOf(this), std::move(undo));
    undoManager->setActionName(actionName);
}

QVariantList HYOutputDestinationManager::dictionaryRepresentations() const {
    QVariantList dictionaries;
    for (const auto& output : toArray()) dictionaries.append(output->dictionaryRepresentation());
    std::lock_guard lock(mutex_);
    for (const auto& [place, stored] : unknown_)
        dictionaries.insert(std::min<qsizetype>(place, dictionaries.size()), stored);
    return dictionaries;
}

bool HYOutputDestinationManager::canMake(const QVariantMap& stored) {
    return kindOf(stored) != nullptr;
}

void HYOutputDestinationManager::restoreWithDictionaryRepresentations(const QVariantList& dictionaries) {
    removeAll();
    QList<UnknownOutput> unknown;
    for (int place = 0; place < dictionaries.size(); ++place) {
        auto stored = mapValue(dictionaries[place]);
        if (!stored) continue;
        const auto* kind = kindOf(*stored);
        if (!kind) {
            velaLog(LogLoading, 1,
                    QStringLiteral("The output of the type \"%1\" is not known; it is kept as it is")
                        .arg(stored->value("type").toString()));
            unknown.append({place, *stored});
            continue;
        }
        if (outputDestinationForUUID(stored->value("uuid").toString())) stored->remove("uuid");
        const auto output = makeOutput(*kind, *stored);
        output->cameWithShow(*stored);
        attach(output, -1);
    }
    {
        std::lock_guard lock(mutex_);
        unknown_ = unknown;
    }
    post(HYOutputDestinationManagerContentDidChangeNotification);
}

void HYOutputDestinationManager::restoreWithBackwardsCompatibleDictionary(const QVariantMap& documentState,
                                                                          const QUuid& show) {
    QVariantList dictionaries;
    for (const auto& [key, type] : olderOutputs)
        if (const auto settings = mapValue(documentState[key]))
            dictionaries.append(QVariantMap{
                {"type", type}, {"uuid", QUuid::createUuidV5(show, QString(type)).toString()}, {key, *settings}});
    restoreWithDictionaryRepresentations(dictionaries);
}

QStringList HYOutputDestinationManager::backwardsCompatibleKeys() {
    QStringList keys;
    for (const auto& [key, type] : olderOutputs) keys.append(key);
    return keys;
}

void HYOutputDestinationManager::updateLiveStates() {
    const std::pair<OutputType, Property<HYLiveState>*> states[] = {
        {HYShowStateProvider::Recording, &recordState},    {HYShowStateProvider::Stream, &streamState},
        {HYShowStateProvider::Playout, &playoutState},     {HYShowStateProvider::Fullscreen, &fullscreenState},
        {HYShowStateProvider::NDISender, &ndiSenderState}, {HYShowStateProvider::PartnerCall, &webRTCOutputState}};
    for (const auto& [type, state] : states)
        state->set(HYLiveState(getValueOfProperty(HYShowStateProvider::HighestLiveState, type).toInt()));
    tellShow(HYShowControllerOutputDestinationStateDidChangeNotification);
}

void HYOutputDestinationManager::tellShow(const QString& notification) const {
    if (const auto show = context_->document())
        NotificationCenter::shared().post(notification, show->showController.get());
}

void HYOutputDestinationManager::post(const QString& notification, const Ref<HYOutputDestination>& output) const {
    QVariantMap userInfo;
    if (output) userInfo[HYDocumentOutputDestinationUserInfoKey] = toVariant(output);
    NotificationCenter::shared().post(notification, this, userInfo);
}

} // namespace vela
