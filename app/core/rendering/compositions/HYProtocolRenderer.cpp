#include "app/core/rendering/compositions/HYProtocolRenderer.h"

#include "app/base/files/HYFileReference.h"
#include "app/core/interfaces/LayerProvidedSources.h"
#include "app/core/rendering/compositions/AccountInputs.h"
#include "app/core/rendering/compositions/HYQCPatchProxy.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/rendering/templates/CompositionReach.h"
#include "app/core/rendering/templates/HYCompositionTemplate.h"
#include "platform/data/Bundle.h"
#include "platform/data/SystemVersion.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/object/UndoManager.h"
#include "platform/threads/Log.h"
#include "platform/threads/MainThread.h"

namespace vela {

static PortClasses classify(const CompositionRef& composition) {
    return composition ? PortClasses(*composition) : PortClasses();
}

HYProtocolRenderer::HYProtocolRenderer(const CompositionRef& composition)
    : HYRenderer(composition), ports_(classify(composition)), sources_(ports_.sourceActivation) {}

HYProtocolRenderer::HYProtocolRenderer(const Ref<HYCompositionTemplate>& compositionTemplate)
    : HYRenderer(compositionTemplate), ports_(classify(composition())), sources_(ports_.sourceActivation) {}

void HYProtocolRenderer::setup() {
    for (const QString& key : {HYProtocolPropertyLayerIdentifier, HYProtocolPropertyFilterIdentifier})
        if (compositionIdentifier_.isEmpty())
            compositionIdentifier_ = stringValue(attributes().value(key)).value_or(QString());
    if (compositionIdentifier_.isEmpty() && compositionTemplate())
        compositionIdentifier_ = compositionTemplate()->compositionIdentifier();
    isStaticContent_ = boolValue(attributes().value(HYProtocolPropertyStaticContent)).value_or(false);

    const QVariantMap system = systemValues();
    for (auto value = system.begin(); value != system.end(); ++value) setIfThere(*value, value.key());
    if (compositionTemplate()) provideDefaultSources();
}

QVariantMap HYProtocolRenderer::systemValues() const {
    const SystemVersion system = systemVersion();
    return {{HYProtocolInputOSVersion,
             QStringLiteral("Version %1.%2 (Build %3)").arg(system.major).arg(system.minor).arg(system.build)},
            {HYProtocolInputAppVersion,
             leadingInteger(Bundle::main().information(QStringLiteral("CFBundleVersion")).toString())}};
}

void HYProtocolRenderer::provideDefaultSources() {
    LayerProvidedSources* provided = LayerProvidedSources::shared();
    if (!provided) return;
    for (const QString& key : ports_.sourceInputKeys) {
        if (key == CompositionInputImageKey) continue;
        const QByteArray picture =
            dataValue(compositionTemplate()->defaultValueForInputKey(key)).value_or(QByteArray());
        if (auto source = provided->sourceForInput(compositionTemplate()->compositionIdentifier(), key, picture))
            setDefaultSource(source, key);
    }
}

void HYProtocolRenderer::cleanup() {
    std::lock_guard instance(rendererInstanceLock());
    std::lock_guard state(stateLock());
    sources_.deactivate();
    sources_.clear();
    feeder_.forget();
    {
        std::lock_guard lock(signalsMutex_);
        signalsForProgram_ = signalsForPreview_ = {};
    }
    HYRenderer::cleanup();
}

void HYProtocolRenderer::setIfThere(const QVariant& value, const QString& inputKey) {
    if (inputKeys().contains(inputKey)) setValue(value, inputKey);
}

// ---- Sources

static const QString sourcesKey = QStringLiteral("sources"), allSourcesKey = QStringLiteral("allSources");

static QVariant objectValue(const Ref<RenderedSource>& source) {
    return toVariant(std::dynamic_pointer_cast<Object>(source));
}

bool HYProtocolRenderer::setSource(const Ref<RenderedSource>& source, const QString& inputKey) {
    if (inputKey.isEmpty()) {
        logMessage(QStringLiteral("%1 Try to set a source for a nil input key: %2")
                       .arg(description(), source ? source->identifier() : QString()));
        return false;
    }
    const InputContent before{.source = sources_.source(inputKey)};
    if (source == before.source) return true;
    willChangeValueForKey(sourcesKey);
    sources_.bind(source, inputKey);
    // A new source's picture replaces the old one with the next frame. Emptied here, the input could reach a frame that
    // has been fed already, and the picture would blink.
    if ((!source || !renderedOnce()) && inputKeys().contains(inputKey)) feedValue({}, inputKey);
    didChangeValueForKey(sourcesKey);
    inputDidChange(inputKey, before);

    QVariantMap userInfo{{HYProtocolRendererInputKey, inputKey}};
    if (source) userInfo.insert(HYProtocolRendererVideoSourceKey, objectValue(source));
    Queue::main().async([weak = weakOf(this), userInfo] {
        if (auto self = weak.lock())
            NotificationCenter::shared().post(HYProtocolRendererVideoSourceDidChangeNotification, self.get(), userInfo);
    });
    return true;
}

bool HYProtocolRenderer::hasKey(const QString& key) const {
    return key == sourcesKey || key == allSourcesKey || HYRenderer::hasKey(key);
}

QVariant HYProtocolRenderer::valueForUndefinedKey(const QString& key) const {
    if (key != sourcesKey && key != allSourcesKey) return HYRenderer::valueForUndefinedKey(key);
    QVariantMap byInput;
    const auto sources = allSources();
    for (auto source = sources.begin(); source != sources.end(); ++source)
        byInput.insert(source.key(), objectValue(*source));
    return key == sourcesKey ? QVariant(byInput) : QVariant(byInput.values());
}

QStringList HYProtocolRenderer::keyPathsAffecting(const QString& key) const {
    return key == allSourcesKey ? QStringList(sourcesKey) : HYRenderer::keyPathsAffecting(key);
}

QStringList HYProtocolRenderer::inputKeysUsingSource(const RenderedSource* source) const {
    QStringList keys;
    const auto sources = allSources();
    for (const QString& key : ports_.sourceInputKeys)
        if (source && sources.value(key).get() == source) keys.append(key);
    return keys;
}

bool HYProtocolRenderer::hidesInput(const QString& key) const {
    return valueForOutputKey(HYCompositionParameterPrefixHideInput + key).toBool();
}

QString HYProtocolRenderer::acceptedSourcesForInputKey(const QString& key) const {
    return stringValue(attributes().value(HYProtocolPropertyPrefixAcceptedSources + key)).value_or(QString());
}

bool HYProtocolRenderer::acceptsSource(const RenderedSource& source, const QString& inputKey) const {
    if (!source.isAvailableForUse()) return false;
    if (const QString accepted = acceptedSourcesForInputKey(inputKey); !accepted.isEmpty())
        return !source.typeIdentifier().isEmpty() && accepted.contains(source.typeIdentifier());
    const bool mayHaveAudio = source.hasAudio() || !source.isKnown();
    return inputKey.endsWith(HYProtocolSuffixTypeAudio) ? mayHaveAudio : source.isVideoSource();
}

QString HYProtocolRenderer::inputKeyForVideoSourceProvidingAudioInInputKeys(const QStringList& keys) const {
    const auto named = stringValue(attributes().value(HYProtocolPropertyUseAudioFromSource));
    if (!named) return {};
    if (keys.contains(*named)) return *named;
    const QString byLetter = HYProtocolInputVideoSourcePrefix + *named + QStringLiteral("Image");
    return keys.contains(byLetter) ? byLetter : QString();
}

void HYProtocolRenderer::refreshVideoInputsWithTime(double time, double frameDuration) {
    RendererStateGuard state(*this);
    feeder_.feed(sources_.sources(), time, frameDuration, renderUnfilteredVideo);
}

void HYProtocolRenderer::clearVideoInputs() {
    RendererStateGuard state(*this);
    feeder_.clear();
}

// ---- Signals

void HYProtocolRenderer::scheduleSignalForInputKey(const QString& key) {
    if (!inputKeys().contains(key)) return;
    InputsTogether::showSoFar();
    {
        std::lock_guard lock(signalsMutex_);
        for (Signals* waiting : {&signalsForProgram_, &signalsForPreview_}) {
            waiting->keys.insert(key);
            waiting->areByHand |= !ChangesFromElsewhere::areHere();
        }
    }
    inputDidChange(key, {});
}

QSet<QString> HYProtocolRenderer::unseenSignals() const {
    return signalsForProgram_.keys & signalsForPreview_.keys;
}

bool HYProtocolRenderer::hasUnseenSignals() const {
    std::lock_guard lock(signalsMutex_);
    return !unseenSignals().isEmpty();
}

void HYProtocolRenderer::forgetSeenSignals() {
    std::lock_guard lock(signalsMutex_);
    const QSet<QString> unseen = unseenSignals();
    for (Signals* waiting : {&signalsForProgram_, &signalsForPreview_})
        *waiting = {unseen, waiting->areByHand && !unseen.isEmpty()};
}

void HYProtocolRenderer::setValueForSignalInputKeysForType(bool isProgram, HYProtocolRenderer& renderer) {
    std::unique_lock lock(signalsMutex_);
    const Signals due = std::exchange(isProgram ? signalsForProgram_ : signalsForPreview_, {});
    lock.unlock();
    for (const QString& key : ports_.signalInputKeys) renderer.feedValue(due.keys.contains(key), key);
    renderer.cause_ = due.areByHand ? Cause::Hand : due.keys.isEmpty() ? Cause::None : Cause::SignalFromElsewhere;
}

// ---- Rendering

// A source may draw with itself: then it is being asked already.
bool HYProtocolRenderer::isDue(double time, double frameDuration) {
    if (hasChanged_ || wereRefusedPicturesAllowed()) return true;
    if (stateLock().isHeldByCurrentThread()) return false;
    const std::unique_lock state(stateLock(), std::try_to_lock);
    const auto hasNewData = [this](const QString& key) { return AccountInputs::hasNewData(*this, key); };
    return state && (std::ranges::any_of(ports_.accountInputKeys, hasNewData) ||
                     feeder_.hasNews(sources_.sources(), time, frameDuration));
}

bool HYProtocolRenderer::renderAtTime(Canvas& canvas, double time, const RenderArguments& arguments) {
    return renderAtTime(canvas, time, 0, arguments);
}

bool HYProtocolRenderer::renderAtTime(Canvas& canvas, double time, double frameDuration,
                                      const RenderArguments& arguments) {
    std::lock_guard instance(rendererInstanceLock());
    RendererStateGuard state(*this);
    hasChanged_ = false; // first, so that a change during the render counts
    for (const QString& key : ports_.accountInputKeys) AccountInputs::updateAccountData(*this, key);
    if (!renderedOnce()) prepareNewInstance();
    refreshVideoInputsWithTime(time, frameDuration);
    if (!HYRenderer::renderAtTime(canvas, time - beginning, arguments))
        return false; // signals wait for the next render
    for (const QString& key : ports_.signalInputKeys) feedValue(false, key);
    if (arguments.event && arguments.event->type != RendererEvent::MouseMoved) followHand();
    if (cause_ == Cause::None && patchProxy()->hasRenderedEdit()) cause_ = Cause::Edit;
    writeInputsOf(*this);
    controlSources();
    return true;
}

void HYProtocolRenderer::writeInputsOf(HYProtocolRenderer& renderer) const {
    std::optional<ChangesFromElsewhere> byItself;
    if (cause_ != Cause::Hand) byItself.emplace(cause_ != Cause::Edit);
    for (const QString& signal : ports_.setSignalOutputKeys) {
        if (!valueForOutputKey(signal).toBool()) continue;
        const QString input = signal.mid(HYProtocolSetSignalPrefix.size());
        renderer.setValue(valueForOutputKey(HYProtocolSetPrefix + input), input);
    }
}

// What was restored knows nothing of where files are now.
void HYProtocolRenderer::prepareNewInstance() {
    feeder_.forget();
    for (const QString& key : inputKeys())
        if (const InputRole role = ports_.role(key);
            role == InputRole::Source || role == InputRole::Fed || role == InputRole::File)
            forgetRestoredValue(key);
    for (const QString& key : ports_.fileReferenceInputKeys)
        if (const auto file = fileReferenceForInputKey(key)) feedValue(file->fileURL().toLocalFile(), key);
}

void HYProtocolRenderer::controlSources() {
    for (const QString& output : ports_.sourceControlOutputKeys) {
        const QVariant value = valueForOutputKey(output);
        QVariantMap command = mapValue(value).value_or(QVariantMap());
        if (const auto text = stringValue(value); text && !text->isEmpty())
            command.insert(HYSourceMediaControlCommandKey, *text);
        if (command.contains("mouseEvent") && compositionTemplate() && !mayClickInPages(*compositionTemplate()))
            command.remove("mouseEvent");
        if (command.isEmpty()) continue;
        if (const auto source = sourceForInputKey(output.mid(HYProtocolOutputSourceControlPrefix.size())))
            source->processMetaData(command);
    }
    for (const QString& output : ports_.sourcePTZControlOutputKeys) {
        const QVariantMap values = mapValue(valueForOutputKey(output)).value_or(QVariantMap());
        if (values.isEmpty()) continue;
        if (const auto source = sourceForInputKey(output.mid(HYProtocolOutputSourcePTZControlPrefix.size())))
            source->processPTZValues(values);
    }
}

// ---- Inputs

InputContent HYProtocolRenderer::input(const QString& key) const {
    if (ports_.role(key) == InputRole::Source) return {.source = sourceForInputKey(key)};
    return {.value = valueForInputKey(key), .file = fileReferenceForInputKey(key)};
}

bool HYProtocolRenderer::setValue(const QVariant& value, const QString& inputKey) {
    if (!inputKeys().contains(inputKey)) return HYRenderer::setValue(value, inputKey); // which says so
    const InputContent before = input(inputKey);
    const bool isKept = HYRenderer::setValue(value, inputKey);
    if (valueForInputKey(inputKey) != before.value) inputDidChange(inputKey, before);
    return isKept;
}

void HYProtocolRenderer::setInput(const InputContent& content, const QString& inputKey) {
    const InputRole role = ports_.role(inputKey);
    if (role == InputRole::Fed) return;
    if (role == InputRole::Source) return void(setSource(content.source, inputKey));
    const InputContent before = input(inputKey);
    if (role == InputRole::File) bindFile(content.file, inputKey);
    feedValue(content.file ? content.file->fileURL().toLocalFile() : content.value, inputKey);
    if (input(inputKey) != before) inputDidChange(inputKey, before);
    if (content.file == before.file) return;
    QVariantMap userInfo{{HYProtocolRendererInputKey, inputKey}};
    if (content.file) userInfo.insert(HYProtocolRendererFileReferenceKey, toVariant(content.file));
    NotificationCenter::shared().post(HYProtocolRendererFileReferenceDidChangeNotification, this, userInfo);
}

// The show's copy of a file moves when the show is saved to another volume. That is no edit.
void HYProtocolRenderer::bindFile(const Ref<HYFileReference>& file, const QString& inputKey) {
    if (file == fileReferenceForInputKey(inputKey)) return;
    fileReferences_.bind(file, inputKey);
    const auto follow = [this, inputKey](const QUrl&) {
        dispatch_async_to_main_if_needed(
            [self = refOf(this), inputKey] { self->HYProtocolRenderer::setInput(self->input(inputKey), inputKey); });
    };
    fileObservations_.bind(file ? std::make_shared<Token>(file->fileURL.observe(this, follow)) : nullptr, inputKey);
}

void HYProtocolRenderer::syncValuesFromRenderer(const HYProtocolRenderer& other) {
    if (&other == this) return;
    RendererStateGuard state(*this); // the next frame has all of it
    sources_.copyDefaults(other.sources_);
    for (const QString& key : inputKeys())
        if (other.inputKeys().contains(key)) HYProtocolRenderer::setInput(other.input(key), key); // nobody chooses
}

// None when one of the three colours is missing.
static QVariant colorFromRemoteControl(QVariantMap parts) {
    if (!parts.contains(QStringLiteral("alpha"))) parts.insert(QStringLiteral("alpha"), 1.0);
    return convertedPortValue(parts, PortType::Color);
}

// A source may be on air at once, and then brings the values along. A signal does something with both.
void HYProtocolRenderer::applyInputValues(const QVariantMap& values, const SourceLookup& lookup) {
    QMap<QString, Ref<RenderedSource>> sources;
    QStringList pressed;
    for (auto entry = values.begin(); entry != values.end(); ++entry) {
        const QString& key = entry.key();
        const QString type = portType(key);
        const bool isColor = type == PortTypeColor && entry->typeId() == QMetaType::QVariantMap;
        const QVariant value = isColor ? colorFromRemoteControl(entry->toMap()) : *entry;
        if (key.endsWith(HYProtocolSuffixTypeSignal)) {
            if (value.toBool()) pressed.append(key); // else it comes back as it was told
        } else if (type == PortTypeImage && value.typeId() == QMetaType::QString) {
            sources.insert(key, lookup(value.toString()));
        } else if (value.isValid() && inputKeys().contains(key) && value != valueForInputKey(key)) {
            setInput({.value = value}, key);
        }
    }
    for (const auto& [key, source] : sources.asKeyValueRange()) setInput({.source = source}, key);
    for (const QString& key : std::as_const(pressed)) scheduleSignalForInputKey(key);
}

QVariantMap HYProtocolRenderer::propertyListFromInputValues() const {
    QStringList keys;
    for (const QString& key : inputKeys())
        if (const InputRole role = ports_.role(key); role != InputRole::Source && role != InputRole::Fed)
            keys.append(key);
    return propertyListFromInputValuesWithInputKeys(keys);
}

QVariantMap HYProtocolRenderer::propertyListFromOutputValues() const {
    return propertyListFromOutputValuesWithOutputKeys(ports_.observableOutputKeys);
}

void HYProtocolRenderer::setPreviewMode(bool isPreview) {
    setIfThere(isPreview, CompositionInputPreviewModeKey);
    setIfThere(isPreview, HYProtocolInputPreviewMode);
}

std::optional<QString> HYProtocolRenderer::cursorName() const {
    if (!outputKeys().contains(HYProtocolOutputCursorName)) return std::nullopt;
    return stringValue(valueForOutputKey(HYProtocolOutputCursorName)).value_or(QString());
}

} // namespace vela
