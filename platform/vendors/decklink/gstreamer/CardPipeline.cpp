#include "platform/vendors/decklink/gstreamer/CardPipeline.h"

#include "platform/vendors/decklink/DeckLinkDriver.h"

namespace vela {

namespace {

Error takeError(GError* error) {
    const Error taken = deckLinkError(QString::fromUtf8(error->message));
    g_error_free(error);
    return taken;
}

} // namespace

QString capsText(const DeckLinkMode& mode) {
    return QStringLiteral("video/x-raw,width=%1,height=%2,framerate=%3/%4,interlace-mode=%5")
        .arg(mode.size.width())
        .arg(mode.size.height())
        .arg(mode.frameDuration.timescale)
        .arg(mode.frameDuration.value)
        .arg(mode.fieldCount > 1 ? "interleaved" : "progressive");
}

QString capsText(const AudioStreamDescription& sound) {
    return QStringLiteral("audio/x-raw,format=S%1LE,channels=%2,rate=%3,layout=interleaved%4")
        .arg(sound.bitsPerChannel)
        .arg(sound.channelsPerFrame)
        .arg(DeckLinkSampleRate)
        .arg(sound.channelsPerFrame > 2 ? ",channel-mask=(bitmask)0" : "");
}

GstPtr<GstCaps> capsFromText(const QString& text) {
    return GstPtr<GstCaps>(gst_caps_from_string(qPrintable(text)));
}

Result<std::unique_ptr<CardPipeline>> CardPipeline::parse(const QString& description) {
    GError* error = nullptr;
    GstElement* made = gst_parse_launch_full(qPrintable(description), nullptr, GST_PARSE_FLAG_FATAL_ERRORS, &error);
    GstPtr<GstElement> pipeline(made ? GST_ELEMENT(gst_object_ref_sink(made)) : nullptr);
    if (error) return takeError(error);
    return std::unique_ptr<CardPipeline>(new CardPipeline(std::move(pipeline)));
}

CardPipeline::CardPipeline(GstPtr<GstElement> pipeline)
    : pipeline_(std::move(pipeline)), bus_(gst_element_get_bus(pipeline_.get())) {
    const GstPtr<GstClock> clock(gst_system_clock_obtain());
    gst_pipeline_use_clock(GST_PIPELINE(pipeline_.get()), clock.get());
}

CardPipeline::~CardPipeline() {
    gst_element_set_state(pipeline_.get(), GST_STATE_NULL);
}

GstElement* CardPipeline::element(const char* name) const {
    return GstPtr<GstElement>(gst_bin_get_by_name(GST_BIN(pipeline_.get()), name)).get();
}

Result<void> CardPipeline::play() {
    // Fixed here, it holds however long the elements take to get going.
    const GstPtr<GstClock> clock(gst_system_clock_obtain());
    gst_element_set_start_time(pipeline_.get(), GST_CLOCK_TIME_NONE);
    gst_element_set_base_time(pipeline_.get(), gst_clock_get_time(clock.get()));
    if (gst_element_set_state(pipeline_.get(), GST_STATE_PLAYING) != GST_STATE_CHANGE_FAILURE) return {};
    return Error::describing(deckLinkError({}).domain(), -1,
                             QStringLiteral("The card can't be opened. Another program or output may be using it."),
                             failure() ? failure_.localizedDescription() : QString());
}

Error CardPipeline::failure() {
    const auto wanted = GstMessageType(GST_MESSAGE_ERROR | GST_MESSAGE_EOS | GST_MESSAGE_LATENCY);
    while (!failure_) {
        const GstPtr<GstMessage> message(gst_bus_pop_filtered(bus_.get(), wanted));
        if (!message) break;
        if (message->type == GST_MESSAGE_LATENCY) {
            gst_bin_recalculate_latency(GST_BIN(pipeline_.get()));
        } else if (message->type == GST_MESSAGE_EOS) {
            failure_ = deckLinkError(QStringLiteral("The card has stopped."));
        } else {
            GError* error = nullptr;
            gst_message_parse_error(message.get(), &error, nullptr);
            failure_ = takeError(error);
        }
    }
    return failure_;
}

void CardPipeline::waitForEndOfStream(GstClockTime timeout) {
    if (failure_) return;
    const GstPtr<GstMessage> last(
        gst_bus_timed_pop_filtered(bus_.get(), timeout, GstMessageType(GST_MESSAGE_ERROR | GST_MESSAGE_EOS)));
}

} // namespace vela
