#include "platform/vendors/decklink/gstreamer/GStreamerDeckLink.h"

#include "platform/vendors/decklink/gstreamer/GStreamerInput.h"
#include "platform/vendors/decklink/gstreamer/GStreamerOutput.h"

#include <QLibrary>

namespace vela {

namespace {

constexpr const char* providerName = "decklinkdeviceprovider";

// Our name, and the plug-in's.
using Names = std::span<const std::pair<const char*, const char*>>;
constexpr Names::value_type videoConnections[] = {{"Automatic", "auto"},      {"SDI", "sdi"},
                                                  {"HDMI", "hdmi"},           {"Optical SDI", "optical-sdi"},
                                                  {"Component", "component"}, {"Composite", "composite"},
                                                  {"S-Video", "svideo"}};
constexpr Names::value_type audioConnections[] = {{"Automatic", "auto"},        {"Embedded", "embedded"},
                                                  {"AES/EBU", "aes"},           {"Analog", "analog"},
                                                  {"Analog XLR", "analog-xlr"}, {"Analog RCA", "analog-rca"}};
constexpr Names::value_type keyingModes[] = {{"None", "off"}, {"Internal", "internal"}, {"External", "external"}};

QStringList ourNames(Names names) {
    QStringList ours;
    for (const auto& name : names) ours.append(QString::fromLatin1(name.first));
    return ours;
}

QString pluginName(Names names, const QString& ours) {
    return QString::fromLatin1(names[std::max<qsizetype>(ourNames(names).indexOf(ours), 0)].second);
}

QString modeName(const FormatRef& format) {
    return QString::fromLatin1(DeckLinkMode::of(*format)->pluginName);
}

QList<FormatRef> formatsAmong(const GstCaps* caps) {
    QList<FormatRef> formats;
    for (const DeckLinkMode& mode : DeckLinkMode::all())
        if (gst_caps_can_intersect(caps, capsFromText(capsText(mode)).get())) formats.append(mode.format());
    return formats;
}

// Whichever kind of integer it is; 0 when it is missing.
int64_t numberIn(const GstStructure* properties, const char* field) {
    GValue number = G_VALUE_INIT;
    g_value_init(&number, G_TYPE_INT64);
    const GValue* value = gst_structure_get_value(properties, field);
    return value && g_value_transform(value, &number) ? g_value_get_int64(&number) : 0;
}

} // namespace

Result<std::shared_ptr<DeckLinkDriver>> GStreamerDeckLink::load() {
    if (!QLibrary(QStringLiteral("libDeckLinkAPI.so")).load())
        return deckLinkError(QStringLiteral("The DeckLink driver (Desktop Video) is not installed."));
    if (!gst_init_check(nullptr, nullptr, nullptr) ||
        !GstPtr<GstDeviceProviderFactory>(gst_device_provider_factory_find(providerName)))
        return deckLinkError(
            QStringLiteral("GStreamer's DeckLink plug-in (gstreamer1.0-plugins-bad) is not installed."));
    return std::shared_ptr<DeckLinkDriver>(std::make_shared<GStreamerDeckLink>());
}

QList<DeckLinkCard> GStreamerDeckLink::cards() {
    QList<DeckLinkCard> found;
    const GstPtr<GstDeviceProvider> provider(gst_device_provider_factory_get_by_name(providerName));
    GList* entries = provider ? gst_device_provider_get_devices(provider.get()) : nullptr;
    for (const GList* entry = entries; entry; entry = entry->next) {
        GstDevice* device = GST_DEVICE(entry->data);
        const GstPtr<GstStructure> properties(gst_device_get_properties(device));
        const GstPtr<GstCaps> caps(gst_device_get_caps(device));
        const std::unique_ptr<gchar, decltype(&g_free)> deviceClass(gst_device_get_device_class(device), g_free);
        if (properties && caps) addEntry(found, QString::fromUtf8(deviceClass.get()), properties.get(), caps.get());
    }
    g_list_free_full(entries, gst_object_unref);
    return found;
}

void GStreamerDeckLink::addEntry(QList<DeckLinkCard>& cards, const QString& deviceClass, const GstStructure* properties,
                                 const GstCaps* caps) {
    const DeckLinkCard named{.persistantID = std::max<int64_t>(numberIn(properties, "persistent-id"), 0),
                             .topologicalID = int32_t(numberIn(properties, "device-number")) + 1,
                             .modelName = QString::fromUtf8(gst_structure_get_string(properties, "model-name")),
                             .displayName = QString::fromUtf8(gst_structure_get_string(properties, "display-name"))};
    const auto known = std::ranges::find(cards, named.topologicalID, &DeckLinkCard::topologicalID);
    DeckLinkCard& card = known != cards.end() ? *known : cards.emplace_back(named);
    const auto sounds = deckLinkAudioFormats(std::max(int(numberIn(properties, "max-channels")), 2));

    if (deviceClass.startsWith(u"Video/Source")) {
        card.captureVideoFormatDescriptions = formatsAmong(caps);
        card.captureVideoConnections = ourNames(videoConnections);
    } else if (deviceClass.startsWith(u"Audio/Source")) {
        card.captureAudioFormatDescriptions = sounds;
        card.captureAudioConnections = ourNames(audioConnections);
    } else if (deviceClass.startsWith(u"Video/Sink")) {
        card.playbackVideoFormatDescriptions = formatsAmong(caps);
        card.playbackKeyingModes = ourNames(keyingModes);
    } else if (deviceClass.startsWith(u"Audio/Sink")) {
        card.playbackAudioFormatDescriptions = sounds;
    }
}

QString GStreamerDeckLink::element(const char* name, const DeckLinkCard& card, const QString& properties) const {
    const QString which = card.persistantID != 0 ? QStringLiteral("persistent-id=%1").arg(card.persistantID)
                                                 : QStringLiteral("device-number=%1").arg(card.topologicalID - 1);
    return substitution_(QStringLiteral("%1 %2 %3").arg(name, which, properties));
}

Result<std::unique_ptr<DeckLinkInput>> GStreamerDeckLink::openInput(const DeckLinkCard& card,
                                                                    const DeckLinkCaptureSettings& settings,
                                                                    DeckLinkInput::Receiver receiver) {
    const QString video =
        element("decklinkvideosrc", card,
                QStringLiteral("mode=%1 connection=%2 video-format=8bit-yuv drop-no-signal-frames=true")
                    .arg(modeName(settings.videoFormat), pluginName(videoConnections, settings.videoConnection)));
    QString audio;
    if (settings.audioFormat)
        audio = element("decklinkaudiosrc", card,
                        QStringLiteral("connection=%1 channels=%2")
                            .arg(pluginName(audioConnections, settings.audioConnection))
                            .arg(settings.audioFormat->audio.channelsPerFrame));
    return GStreamerInput::open(video, audio, settings, std::move(receiver));
}

Result<std::unique_ptr<DeckLinkOutput>> GStreamerDeckLink::openOutput(const DeckLinkCard& card,
                                                                      const DeckLinkPlaybackSettings& settings) {
    const QString video = element("decklinkvideosink", card,
                                  QStringLiteral("mode=%1 video-format=%2 keyer-mode=%3 keyer-level=%4")
                                      .arg(modeName(settings.videoFormat),
                                           settings.pixelFormat() == PixelFormat::UYVY ? "8bit-yuv" : "8bit-bgra",
                                           pluginName(keyingModes, settings.keyingMode))
                                      .arg(std::lround(settings.keyingAlpha * 255)));
    return GStreamerOutput::open(video, settings.audioFormat ? element("decklinkaudiosink", card, {}) : QString(),
                                 settings);
}

} // namespace vela
