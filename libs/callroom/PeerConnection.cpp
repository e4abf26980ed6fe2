#include "libs/callroom/PeerConnection.h"

#include "platform/threads/HostClock.h"
#include "platform/threads/ThisThread.h"
#include "platform/threads/ThreadChecks.h"

#include <QRandomGenerator>
#include <gst/app/app.h>
#include <gst/sdp/sdp.h>

namespace vela {

namespace {

constexpr double connectPatience = 20, silencePatience = 3; // s
constexpr uint64_t pictureInterval = GST_SECOND / 30;
// Lost packets are waited for during the first 200 ms; the rest is for decoding.
constexpr GstClockTime playoutDelay = 260 * GST_MSECOND;

// Without the header extension for congestion control a browser raises its rate very slowly.
const char* const sender = R"(
    webrtcbin name=webrtc bundle-policy=max-bundle latency=200
    appsrc name=picture is-live=true format=time max-bytes=0 max-buffers=4 leaky-type=downstream
    ! videoconvertscale
    ! video/x-raw,format=I420,colorimetry=bt601,width=[2,1280],height=[2,720],pixel-aspect-ratio=1/1
    ! vp8enc name=encoder deadline=1 cpu-used=-8 threads=1 lag-in-frames=0 end-usage=cbr keyframe-max-dist=300
      error-resilient=default buffer-size=1000 buffer-initial-size=500 buffer-optimal-size=600 max-intra-bitrate=600
    ! rtpvp8pay picture-id-mode=15-bit mtu=1200 ssrc=%1
    ! capsfilter caps="application/x-rtp,media=video,encoding-name=VP8,payload=96,clock-rate=90000,ssrc=(uint)%1,
      extmap-1=(string)http://www.ietf.org/id/draft-holmer-rmcat-transport-wide-cc-extensions-01"
    ! webrtc.sink_0
    appsrc name=sound is-live=true format=time max-bytes=200000 leaky-type=downstream
    ! audioconvert ! audioresample ! audio/x-raw,rate=48000,channels=2
    ! opusenc bitrate=96000 inband-fec=true packet-loss-percentage=5
    ! rtpopuspay ssrc=%2
    ! capsfilter caps="application/x-rtp,media=audio,encoding-name=OPUS,payload=111,clock-rate=48000,ssrc=(uint)%2,
      encoding-params=(string)2"
    ! webrtc.sink_1)";
const char* const pictureReceiver = R"(
    queue name=pictures ! rtpvp8depay request-keyframe=true wait-for-keyframe=true ! vp8dec
    ! videoconvert ! video/x-raw,format=NV12,width=[2,4096],height=[2,4096]
    ! appsink name=sink async=false enable-last-sample=false)";
const char* const soundReceiver = R"(
    queue name=sounds ! rtpopusdepay ! opusdec plc=true
    ! audioconvert ! audioresample ! audio/x-raw,format=F32LE,layout=interleaved,rate=48000,channels=2
    ! appsink name=sink async=false enable-last-sample=false)";

// As webrtcbin takes it. Its own header would bring in half a gigabyte of other packages.
struct SessionDescription {
    enum Type { Offer = 1, Answer = 3 } type;
    GstSDPMessage* sdp;
};
GType sessionDescriptionType() {
    return g_type_from_name("GstWebRTCSessionDescription");
}

bool isFailure(const GstStructure* reply) {
    return reply && gst_structure_has_field(reply, "error");
}

// Runs on a thread of the pipeline that begins or ends. Sound that comes late is a gap, a late picture is none: so all
// threads go before ordinary ones but those that encode and decode pictures. What a guest says comes through those of
// the network, of its jitter buffer (see `receive`) and of `sounds`.
void favourSound(GstMessage* message) {
    GstStreamStatusType type;
    GstElement* owner = nullptr;
    gst_message_parse_stream_status(message, &type, &owner);
    const QByteArray name = owner ? GST_OBJECT_NAME(owner) : "";
    if (name == "picture" || name == "pictures") return;
    const bool isGuests = name == "sounds" || name.startsWith("nicesrc");
    if (type == GST_STREAM_STATUS_TYPE_ENTER) makeThreadRealtime(isGuests ? RealtimeWork::Guests : RealtimeWork::Calls);
    if (type == GST_STREAM_STATUS_TYPE_LEAVE) endThreadRealtime();
}

PeerConnection& connectionAt(void* data) {
    return *static_cast<PeerConnection*>(data);
}

} // namespace

auto PeerConnection::poster() {
    return [queue = queue_, weak = weak_from_this()](std::function<void(PeerConnection&)> work) {
        queue.async([weak, work] {
            if (const auto self = weak.lock()) work(*self);
        });
    };
}

PeerConnection::~PeerConnection() {
    if (pipeline_) gst_element_set_state(pipeline_.get(), GST_STATE_NULL); // ends all its threads
}

GstPtr<GstElement> PeerConnection::element(const char* name) const {
    return GstPtr<GstElement>(gst_bin_get_by_name(GST_BIN(pipeline_.get()), name));
}

// ---- Setting up

Result<void> PeerConnection::start(const QStringList& iceServers) {
    requireCurrent(queue_);
    if (const auto started = startGStreamer(); !started) return started;
    const Error failure =
        Error::describing(QStringLiteral("com.nemba.velacast.calls"), 3, "The connection could not be set up.");
    const int ssrc = QRandomGenerator::global()->bounded(1, INT32_MAX - 1);
    const QByteArray description = QString(sender).simplified().arg(ssrc).arg(ssrc + 1).toUtf8();
    GstElement* made = gst_parse_launch_full(description.constData(), nullptr, GST_PARSE_FLAG_FATAL_ERRORS, nullptr);
    if (!made) return failure;
    pipeline_.reset(GST_ELEMENT(gst_object_ref_sink(made)));
    webrtc_ = element("webrtc");
    pictureInput_ = element("picture");
    soundInput_ = element("sound");
    encoder_ = element("encoder");
    configure(iceServers);
    connectSignals();
    if (gst_element_set_state(made, GST_STATE_PLAYING) == GST_STATE_CHANGE_FAILURE) return failure;

    startTime_ = counts_.time = hostSeconds();
    timer_ = Timer(queue_, Seconds(1), [weak = weak_from_this()] {
        if (const auto self = weak.lock()) self->tick();
    });
    createOffer();
    return {};
}

void PeerConnection::configure(const QStringList& iceServers) {
    // GStreamer's system clock is the host's, so a host time less the pipeline's base time is a time stamp.
    gst_pipeline_use_clock(GST_PIPELINE(pipeline_.get()), GstPtr<GstClock>(gst_system_clock_obtain()).get());
    gst_element_set_start_time(pipeline_.get(), GST_CLOCK_TIME_NONE);
    gst_element_set_base_time(pipeline_.get(), hostTime());
    gst_pipeline_set_latency(GST_PIPELINE(pipeline_.get()), playoutDelay);
    g_object_set(encoder_.get(), "target-bitrate", rate_.now(), nullptr);
    const auto rtp = element("rtpbin");
    // The partner brings picture and sound together by when they were played here, however long they took to encode.
    g_object_set(rtp.get(), "rtcp-sync-send-time", FALSE, nullptr);
    // We do so by when the browser says that it took them, which moves one of them by some 20 ms. Only what it says
    // first counts, and no more than 40 ms: after its computer was held up for a third of a second, a browser is wrong
    // about its pictures by 150 ms for the rest of the call.
    gst_util_set_object_arg(G_OBJECT(rtp.get()), "rtcp-sync", "initial");
    g_object_set(rtp.get(), "max-ts-offset", gint64(40 * GST_MSECOND), nullptr);

    GObject *video = nullptr, *ice = nullptr, *agent = nullptr;
    g_signal_emit_by_name(webrtc_.get(), "get-transceiver", 0, &video);
    g_object_set(GstPtr<GObject>(video).get(), "do-nack", TRUE, nullptr);
    g_object_get(webrtc_.get(), "ice-agent", &ice, nullptr);
    g_object_get(GstPtr<GObject>(ice).get(), "agent", &agent, nullptr);
    g_object_set(GstPtr<GObject>(agent).get(), "upnp", FALSE, nullptr); // the user's router is not ours to change

    for (const QString& server : iceServers) {
        const QByteArray address = server.toUtf8();
        gboolean isAdded = FALSE;
        if (server.startsWith("stun:"))
            g_object_set(webrtc_.get(), "stun-server", address.constData(), nullptr);
        else
            g_signal_emit_by_name(webrtc_.get(), "add-turn-server", address.constData(), &isAdded);
    }
}

void PeerConnection::connectSignals() {
    const auto foundCandidate = +[](GstElement*, guint line, const char* text, void* data) {
        connectionAt(data).poster()(
            [line, text = QString(text)](PeerConnection& self) { self.handlers_.candidate(int(line), text); });
    };
    const auto addedPad = +[](GstElement*, GstPad* pad, void* data) { connectionAt(data).receive(pad); };
    const auto addedJitterBuffer = +[](GstElement*, GstElement* buffer, guint, guint, void*) {
        g_object_set(buffer, "do-retransmission", TRUE, "rtx-next-seqnum", FALSE, "do-lost", TRUE, nullptr);
    };
    g_signal_connect(webrtc_.get(), "on-ice-candidate", G_CALLBACK(foundCandidate), this);
    g_signal_connect(webrtc_.get(), "pad-added", G_CALLBACK(addedPad), this);
    g_signal_connect_after(element("rtpbin").get(), "new-jitterbuffer", G_CALLBACK(addedJitterBuffer), nullptr);

    const auto heard = [](GstBus*, GstMessage* message, void* data) {
        if (GST_MESSAGE_TYPE(message) == GST_MESSAGE_STREAM_STATUS) favourSound(message);
        if (GST_MESSAGE_TYPE(message) == GST_MESSAGE_ERROR) {
            g_autoptr(GError) error = nullptr;
            gst_message_parse_error(message, &error, nullptr);
            const QString why = QString(GST_MESSAGE_SRC_NAME(message)) + ": " + error->message;
            connectionAt(data).poster()([why](PeerConnection& self) { self.handlers_.lost(why); });
        }
        gst_message_unref(message);
        return GST_BUS_DROP;
    };
    gst_bus_set_sync_handler(GstPtr<GstBus>(gst_element_get_bus(pipeline_.get())).get(), heard, this, nullptr);
}

void PeerConnection::createOffer() {
    const auto promise = promiseFor([post = poster()](const GstStructure* reply) {
        const GValue* value = reply ? gst_structure_get_value(reply, "offer") : nullptr;
        if (!value) return post([](PeerConnection& self) { self.handlers_.lost("No offer could be made."); });
        const std::shared_ptr<SessionDescription> offer(
            static_cast<SessionDescription*>(g_value_dup_boxed(value)),
            [](void* copy) { g_boxed_free(sessionDescriptionType(), copy); });
        post([offer](PeerConnection& self) {
            g_autofree char* text = gst_sdp_message_as_text(offer->sdp);
            g_signal_emit_by_name(self.webrtc_.get(), "set-local-description", offer.get(), nullptr);
            self.handlers_.offer(text);
        });
    });
    g_signal_emit_by_name(webrtc_.get(), "create-offer", nullptr, promise.get());
}

void PeerConnection::setAnswer(const QString& sdp) {
    requireCurrent(queue_);
    if (std::exchange(hasAnswer_, true)) return;
    const auto refuse = [](PeerConnection& self) { self.handlers_.lost("The partner's answer is of no use."); };
    g_autoptr(GstSDPMessage) message = nullptr;
    if (sdp.isEmpty() || gst_sdp_message_new_from_text(sdp.toUtf8().constData(), &message) != GST_SDP_OK ||
        gst_sdp_message_medias_len(message) != 2)
        return poster()(refuse);
    SessionDescription answer{SessionDescription::Answer, message};
    const auto promise = promiseFor([post = poster(), refuse](const GstStructure* reply) {
        if (isFailure(reply)) post(refuse);
    });
    g_signal_emit_by_name(webrtc_.get(), "set-remote-description", &answer, promise.get());
}

void PeerConnection::addCandidate(int line, const QString& candidate) {
    requireCurrent(queue_);
    if ((line == 0 || line == 1) && candidate.startsWith("candidate:"))
        g_signal_emit_by_name(webrtc_.get(), "add-ice-candidate", guint(line), candidate.toUtf8().constData());
}

// ---- Receiving

void PeerConnection::receive(GstPad* pad) {
    if (!GST_PAD_IS_SRC(pad)) return;
    GObject* transceiver = nullptr;
    guint line = 0;
    g_object_get(pad, "transceiver", &transceiver, nullptr);
    if (!transceiver) return;
    g_object_get(GstPtr<GObject>(transceiver).get(), "mlineindex", &line, nullptr);
    const bool isPicture = line == 0;                                           // as in our offer
    if ((isPicture ? receivesPicture_ : receivesSound_).exchange(true)) return; // one of each
    GstElement* bin = gst_parse_bin_from_description_full(isPicture ? pictureReceiver : soundReceiver, TRUE, nullptr,
                                                          GST_PARSE_FLAG_FATAL_ERRORS, nullptr);
    if (!bin) return;
    const GstPtr<GstElement> sink(gst_bin_get_by_name(GST_BIN(bin), "sink"));
    GstAppSinkCallbacks callbacks{};
    callbacks.new_sample = [](GstAppSink* from, void* data) {
        const GstPtr<GstSample> sample(gst_app_sink_pull_sample(from));
        if (sample) connectionAt(data).deliver(sample.get());
        return GST_FLOW_OK;
    };
    gst_app_sink_set_callbacks(GST_APP_SINK(sink.get()), &callbacks, this, nullptr);
    const auto passed = [](GstPad*, GstPadProbeInfo*, void* data) {
        connectionAt(data).notePacket();
        return GST_PAD_PROBE_OK;
    };
    gst_pad_add_probe(pad, GST_PAD_PROBE_TYPE_BUFFER, passed, this, nullptr);
    const auto passedFirst = [](GstPad*, GstPadProbeInfo*, void*) { // on the thread of its jitter buffer
        makeThreadRealtime(RealtimeWork::Guests);
        return GST_PAD_PROBE_REMOVE;
    };
    if (!isPicture) gst_pad_add_probe(pad, GST_PAD_PROBE_TYPE_BUFFER, passedFirst, nullptr, nullptr);
    gst_bin_add(GST_BIN(pipeline_.get()), bin);
    gst_element_sync_state_with_parent(bin);
    gst_element_send_event(sink.get(), gst_event_new_latency(playoutDelay));
    gst_pad_link(pad, GstPtr<GstPad>(gst_element_get_static_pad(bin, "sink")).get());
}

// WebRTC itself never tells of a partner who has vanished.
void PeerConnection::notePacket() {
    if (lastPacketTime_.exchange(hostSeconds()) != 0) return;
    poster()([](PeerConnection& self) { self.handlers_.connected(); });
}

void PeerConnection::deliver(GstSample* sample) {
    if (gst_structure_has_name(gst_caps_get_structure(gst_sample_get_caps(sample), 0), "audio/x-raw")) {
        const auto sound = soundOfSample(sample, MediaTime(soundPosition_, callSampleRate));
        if (!sound) return;
        soundPosition_ += sound->sampleCount;
        handlers_.sound(sound);
    } else if (const auto picture = pictureOfSample(sample)) {
        ++pictureCount_;
        pictureSize_ = picture->size();
        handlers_.picture(picture);
    }
}

// ---- Sending

void PeerConnection::pushPicture(const PixelBufferRef& picture, uint64_t hostTime) {
    requireCurrent(queue_);
    const GstClockTime base = gst_element_get_base_time(pipeline_.get());
    if (hostTime < base || hostTime + pictureInterval / 4 < nextPictureTime_) return;
    nextPictureTime_ = std::max(nextPictureTime_, hostTime - pictureInterval / 2) + pictureInterval;
    gst_app_src_push_sample(GST_APP_SRC(pictureInput_.get()), sampleOfPicture(picture, hostTime - base).get());
}

void PeerConnection::pushSound(const SampleBuffer& sound, uint64_t hostTime) {
    requireCurrent(queue_);
    const GstClockTime base = gst_element_get_base_time(pipeline_.get());
    if (hostTime < base) return;
    gst_app_src_push_sample(GST_APP_SRC(soundInput_.get()), sampleOfSound(sound, hostTime - base).get());
}

// ---- Watching

void PeerConnection::tick() {
    const double now = hostSeconds(), last = lastPacketTime_;
    if (last == 0 && now - startTime_ > connectPatience) return handlers_.lost("No way to the partner was found.");
    if (last == 0) return;
    if (now - last > silencePatience) return handlers_.lost("Nothing comes from the partner.");
    const auto promise = promiseFor([post = poster()](const GstStructure* reports) {
        if (reports) post([counts = countsOf(reports)](PeerConnection& self) { self.account(counts); });
    });
    g_signal_emit_by_name(webrtc_.get(), "get-stats", nullptr, promise.get());
}

PeerConnection::Counts PeerConnection::countsOf(const GstStructure* reports) {
    Counts counts{.time = hostSeconds()};
    for (int index = 0; index < gst_structure_n_fields(reports); ++index) {
        const GValue* value = gst_structure_get_value(reports, gst_structure_nth_field_name(reports, index));
        if (!GST_VALUE_HOLDS_STRUCTURE(value)) continue;
        const GstStructure* report = gst_value_get_structure(value);
        guint64 bytes = 0;
        gint64 lost = 0;
        double number = 0;
        if (gst_structure_has_name(report, "outbound-rtp")) {
            if (gst_structure_get_uint64(report, "bytes-sent", &bytes)) counts.sent += bytes;
        } else if (gst_structure_has_name(report, "inbound-rtp")) {
            if (gst_structure_get_uint64(report, "bytes-received", &bytes)) counts.received += bytes;
            if (gst_structure_get_int64(report, "packets-lost", &lost)) counts.lost += std::max<gint64>(lost, 0);
        } else if (gst_structure_has_name(report, "remote-inbound-rtp")) {
            if (gst_structure_get_double(report, "round-trip-time", &number))
                counts.roundTripTime = std::max(counts.roundTripTime, number);
            if (gst_structure_get_double(report, "fraction-lost", &number))
                counts.fractionLost = std::max(counts.fractionLost, number);
        }
    }
    return counts;
}

void PeerConnection::account(Counts now) {
    now.pictures = pictureCount_;
    const Counts before = std::exchange(counts_, now);
    const double seconds = std::max(now.time - before.time, 0.1);
    const auto rate = [seconds](guint64 to, guint64 from) { return to > from ? double(to - from) / seconds : 0; };

    const int rateBefore = rate_.now(); // nothing else adapts it to the line
    rate_.follow(now.fractionLost, now.roundTripTime);
    if (rate_.now() != rateBefore) g_object_set(encoder_.get(), "target-bitrate", rate_.now(), nullptr);

    handlers_.statistics({qint64(8 * rate(now.sent, before.sent)), qint64(8 * rate(now.received, before.received)),
                          now.lost, now.roundTripTime, pictureSize_, rate(now.pictures, before.pictures)});
}

} // namespace vela
