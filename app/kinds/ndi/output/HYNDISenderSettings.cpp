#include "app/kinds/ndi/output/HYNDISenderSettings.h"

#include "app/core/outputs/providers/HYVideoProvider.h"
#include "app/core/show/HYShowController.h"
#include "app/core/show/HYShowMetadata.h"
#include "app/core/show/Show.h"
#include "app/core/show/UnlimitedFields.h"
#include "app/core/undo/HYUndoManager.h"
#include "app/kinds/devices/HYDeviceManager.h"
#include "app/kinds/ndi/NMMNDISettings.h"
#include "app/kinds/ndi/NMMNDISourceManager.h"
#include "libs/ndi/NDIInformation.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"

namespace vela {

namespace {

// The limits of the values are only published.
const Fields& describedFields() {
    static const Fields fields{
        {.key = "sendYUVFormat",
         .apiKey = "send-yuv-format",
         .name = "Send YUV Format",
         .description = "Whether to send video in YUV format instead of RGB.",
         .storedKey = "SendYUVFormat"},
        {.key = "videoSizeType",
         .apiKey = "video-size-type",
         .name = "Video Size Type",
         .description = "Video output resolution mode: 0 = Same as Video Source, 1 = Half of Video Source, 2 = Custom, "
                        "3 = Same as Program Output, 4 = Half of Program Output.",
         .min = 0,
         .max = 4,
         .storedKey = "VideoSizeType"},
        {.key = "videoSizeWidth",
         .apiKey = "video-size-width",
         .name = "Video Size Width",
         .description = "Custom video output width in pixels. Only used when video-size-type is 2 (Custom).",
         .min = 1,
         .storedKey = "VideoSizeWidth",
         .defaultValue = 1920},
        {.key = "videoSizeHeight",
         .apiKey = "video-size-height",
         .name = "Video Size Height",
         .description = "Custom video output height in pixels. Only used when video-size-type is 2 (Custom).",
         .min = 1,
         .storedKey = "VideoSizeHeight",
         .defaultValue = 1080},
        {.key = "frameRateOption",
         .apiKey = "frame-rate-option",
         .name = "Frame Rate Option",
         .description = "Frame rate mode: 0 = Same as Video Source, 1 = Same as Program Output, 2+ = fixed FPS (value "
                        "equals the floored frame rate, e.g. 24, 25, 30, 50, 60).",
         .min = 0,
         .storedKey = "FrameRateOption"}};
    return fields;
}

bool isOnHost(const NDIReceiveSource& source, const QString& address) {
    return hostOfNDIAddress(source.IPAddress()) == hostOfNDIAddress(address);
}

} // namespace

const Fields& HYNDISenderSettings::fields() const {
    static const Fields own = withoutLimits(describedFields());
    return own;
}

void HYNDISenderSettings::addOutputDestinationSettingsParameterDescriptions(QVariantList& descriptions) const {
    descriptions += describedFields().parameterDescriptions(this);
}

void HYNDISenderSettings::setup() {
    HYWriterOutputDestinationSettings::setup();
    auto& center = NotificationCenter::shared();
    for (const auto& [name, handler] :
         {std::pair{NMMNDISourceManagerDidAddSourceNotification, &HYNDISenderSettings::sourceDidAppear},
          std::pair{NMMNDISourceManagerDidRemoveSourceNotification, &HYNDISenderSettings::sourceDidVanish}})
        tokens_.push_back(center.observe(this, name, nullptr, [this, call = handler](Notification& notice) {
            const auto device = fromVariant<Ref<NMMNDISource>>(notice.userInfo.value(NMMNDISourceManagerSourceKey));
            if (device && *device) (this->*call)((*device)->source);
            updateAvailableSources();
        }));
    for (const QString& name : {NDISourceBrowserDidAddSourceNotification, NDISourceBrowserDidRemoveSourceNotification})
        tokens_.push_back(center.observe(this, name, nullptr, [this](Notification&) { updateAvailableSources(); }));
    updateAvailableSources();
}

void HYNDISenderSettings::cleanup() {
    tokens_.clear();
    HYWriterOutputDestinationSettings::cleanup();
}

QSizeF HYNDISenderSettings::targetVideoSize() const {
    const qint64 type = videoSizeType;
    if (type == Custom) return {double(videoSizeWidth()), double(videoSizeHeight())};
    const auto provider = videoProvider();
    const bool isOfProgram = type == SameAsProgram || type == HalfOfProgram || !provider;
    const QSizeF whole = isOfProgram ? context()->videoSize() : provider->videoSize();
    return type == HalfOfSource || type == HalfOfProgram ? whole / 2 : whole;
}

bool HYNDISenderSettings::ready() const {
    return NDIInformation::NDIIsAvailable();
}

Trouble HYNDISenderSettings::missing() const {
    return {.text = ready() ? QString() : NDIInformation::unavailableReason(), .weight = Trouble::Weight::Note};
}

QString HYNDISenderSettings::summary() const {
    if (!ready()) return NDIInformation::unavailableReason();
    const unsigned count = connections;
    const Failsafe failsafe = failsafeSource;
    return QStringLiteral("%1, Failsafe: %2")
        .arg(count == 1 ? QStringLiteral("1 connection") : QStringLiteral("%1 connections").arg(count),
             failsafe ? failsafe->name + " @" + failsafe->IPAddress : QStringLiteral("–"));
}

QStringList HYNDISenderSettings::keyPathsAffecting(const QString& key) const {
    if (key == u"summary") return {"failsafeSource", "connections"};
    return HYWriterOutputDestinationSettings::keyPathsAffecting(key);
}

// ---- Storing

QVariantMap HYNDISenderSettings::dictionaryRepresentation() const {
    QVariantMap dictionary = HYWriterOutputDestinationSettings::dictionaryRepresentation();
    if (const Failsafe failsafe = failsafeSource)
        dictionary["FailsafeSource"] = QVariantMap{{"FailsafeSourceName", failsafe->name},
                                                   {"FailsafeSourceIP", hostOfNDIAddress(failsafe->IPAddress)}};
    return dictionary;
}

void HYNDISenderSettings::restoreWithDictionary(const QVariantMap& dictionary) {
    HYWriterOutputDestinationSettings::restoreWithDictionary(dictionary);
    const QVariantMap stored = dictionary["FailsafeSource"].toMap();
    const auto name = stringValue(stored["FailsafeSourceName"]), address = stringValue(stored["FailsafeSourceIP"]);
    if (!name || !address) return;
    const auto sources = availableSources();
    const auto found = std::ranges::find_if(
        sources, [&](const auto& source) { return source->name().contains(*name) && isOnHost(*source, *address); });
    failsafeSource =
        found == sources.end() ? HYNDISenderFailsafeSource{*name, *address} : HYNDISenderFailsafeSource::of(*found);
}

// ---- The failsafe source

void HYNDISenderSettings::chooseFailsafeSource(const Failsafe& source) {
    const Failsafe before = failsafeSource;
    if (before == source) return;
    if (const auto undoManager = context()->undoManager()) {
        undoManager->registerUndo(refOf(this),
                                  [before](HYNDISenderSettings& own) { own.chooseFailsafeSource(before); });
        undoManager->setActionName(QStringLiteral("Change Failsafe Source"));
    }
    failsafeSource = source;
}

QList<Ref<NDIReceiveSource>> HYNDISenderSettings::failsafeCandidates() const {
    auto sources = availableSources();
    const auto output = delegate.lock();
    const QString own = QSysInfo::machineHostName() + " (" + (output ? output->senderName() : QString()) + ')';
    sources.removeIf([&](const auto& source) { return source->name().compare(own, Qt::CaseInsensitive) == 0; });
    std::ranges::stable_sort(sources, std::less(), [](const auto& source) { return source->name(); });
    return sources;
}

// Devices come first: they are known before the shared browser has looked, and missed when they go. That one looks in
// the public group of this network alone.
void HYNDISenderSettings::updateAvailableSources() {
    const auto browser = NDISourceBrowser::sharedBrowser();
    if (!browser) return;
    QList<Ref<NDIReceiveSource>> sources;
    if (const auto manager = HYDeviceManager::sharedDeviceManager().discovery<NMMNDISourceManager>())
        for (const auto& device : manager->ndiSources()) sources.append(device->source);
    for (const auto& other : browser->availableSources())
        if (std::ranges::find(sources, other->source(), &NDIReceiveSource::source) == sources.end())
            sources.append(other);
    availableSources = sources;
}

void HYNDISenderSettings::sourceDidAppear(const Ref<NDIReceiveSource>& source) {
    const Failsafe failsafe = failsafeSource;
    if (!failsafe || source->name() != failsafe->name || !isOnHost(*source, failsafe->IPAddress)) return;
    failsafeSource = HYNDISenderFailsafeSource::of(source);
}

void HYNDISenderSettings::sourceDidVanish(const Ref<NDIReceiveSource>& source) {
    const Failsafe failsafe = failsafeSource;
    if (!failsafe || failsafe->receiver != source) return;
    failsafeSource = HYNDISenderFailsafeSource{source->name(), source->IPAddress()};
    if (const auto output = delegate.lock()) output->failsafeSourceDidVanish(source->name(), *this);
}

} // namespace vela
