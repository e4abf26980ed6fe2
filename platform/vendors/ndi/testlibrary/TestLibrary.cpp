// The functions of the maker's runtime in front of a stand-in, which a test puts there. Records are read and written by
// their offsets, so that a wrong one of the program's shows.
#include "platform/vendors/ndi/NDIStandIn.h"

#include <cstdlib>

namespace {

using namespace vela;

NDIStandIn* standIn = nullptr;

struct Record {
    template <typename T> T& at(size_t offset) { return *reinterpret_cast<T*>(reinterpret_cast<char*>(this) + offset); }
    QString text(size_t offset) { return QString::fromUtf8(at<const char*>(offset)); }
    NDISourceRecord source() { return {text(0), text(8)}; }
};

struct Finder {
    std::unique_ptr<NDIRuntime::Finder> finder;
    std::vector<QByteArray> texts;
    std::vector<const char*> records;
};

NDIRuntime::Receiver& receiver(void* handle) {
    return *static_cast<NDIRuntime::Receiver*>(handle);
}

NDIRuntime::Sender& sender(void* handle) {
    return *static_cast<NDIRuntime::Sender*>(handle);
}

// Connection metadata is added piece by piece.
template <typename End> void add(End& end, std::vector<NDIMetadataFrame>& all, Record* metadata) {
    all.push_back({QByteArray(metadata->at<const char*>(16), metadata->at<int>(0) - 1), metadata->at<int64_t>(8)});
    end.setConnectionMetadata(all);
}
std::vector<NDIMetadataFrame> toldByReceiver, toldBySender;

void fill(Record* metadata, const NDIMetadataFrame& frame) {
    metadata->at<int>(0) = int(frame.text.size()) + 1;
    metadata->at<int64_t>(8) = frame.timecode;
    metadata->at<char*>(16) = qstrdup(frame.text.constData());
}

} // namespace

extern "C" {

void setStandIn(NDIStandIn* used) {
    standIn = used;
}

bool NDIlib_initialize() {
    return !getenv("NDI_TEST_OLD_PROCESSOR");
}
const char* NDIlib_version() {
    return "NDI TEST 6.0";
}

void* NDIlib_find_create_v2(Record* wishes) {
    return new Finder{standIn->makeFinder(wishes->at<bool>(0), wishes->text(8), wishes->text(16)), {}, {}};
}
const char** NDIlib_find_get_current_sources(Finder* finder, uint32_t* count) {
    finder->texts.clear();
    finder->records.clear();
    for (const auto& source : finder->finder->currentSources())
        for (const QString& text : {source.name, source.address}) finder->texts.push_back(text.toUtf8());
    for (const QByteArray& text : finder->texts) finder->records.push_back(text.constData());
    *count = uint32_t(finder->records.size() / 2);
    return finder->records.data();
}
void NDIlib_find_destroy(Finder* finder) {
    delete finder;
}

void* NDIlib_recv_create_v3(Record* wishes) {
    for (const auto& source : standIn->makeFinder(true, {}, {})->currentSources()) // it is known by its address alone
        if (source.address == wishes->text(8))
            return standIn->makeReceiver(source, NDIBandwidth(wishes->at<int>(20))).release();
    return nullptr;
}
void NDIlib_recv_destroy(void* handle) {
    delete &receiver(handle);
}
int NDIlib_recv_get_no_connections(void* handle) {
    return receiver(handle).connectionCount();
}

int NDIlib_recv_capture_v2(void* handle, Record* video, Record* audio, Record* metadata, uint32_t timeout) {
    const NDIFrame frame = receiver(handle).capture(int(timeout));
    if (const auto* picture = std::get_if<NDIVideoFrame>(&frame)) {
        auto* kept = new NDIVideoFrame(*picture);
        video->at<int>(0) = kept->width;
        video->at<int>(4) = kept->height;
        video->at<uint32_t>(8) = kept->fourCC;
        video->at<int>(12) = kept->frameRateNumerator;
        video->at<int>(16) = kept->frameRateDenominator;
        video->at<float>(20) = kept->aspectRatio;
        video->at<int64_t>(32) = kept->timecode;
        video->at<const char*>(40) = kept->data.constData();
        video->at<int>(48) = kept->lineStride;
        video->at<void*>(56) = kept;
    } else if (const auto* sound = std::get_if<NDIAudioFrame>(&frame)) {
        auto* kept = new NDIAudioFrame(*sound);
        audio->at<int>(0) = kept->sampleRate;
        audio->at<int>(4) = kept->channelCount;
        audio->at<int>(8) = kept->sampleCount;
        audio->at<int64_t>(16) = kept->timecode;
        audio->at<const char*>(24) = kept->data.constData();
        audio->at<int>(32) = kept->channelStride;
        audio->at<void*>(40) = kept;
    } else if (const auto* said = std::get_if<NDIMetadataFrame>(&frame)) {
        fill(metadata, *said);
    } else if (std::holds_alternative<NDIStatusChange>(frame)) {
        return 100;
    }
    return int(frame.index());
}
void NDIlib_recv_free_video_v2(void*, Record* video) {
    delete video->at<NDIVideoFrame*>(56);
}
void NDIlib_recv_free_audio_v2(void*, Record* audio) {
    delete audio->at<NDIAudioFrame*>(40);
}
void NDIlib_recv_free_metadata(void*, Record* metadata) {
    delete[] metadata->at<char*>(16);
}

const char* NDIlib_recv_get_web_control(void* handle) {
    const QString page = receiver(handle).webControl();
    return page.isEmpty() ? nullptr : qstrdup(page.toUtf8().constData());
}
void NDIlib_recv_free_string(void*, const char* text) {
    delete[] text;
}
bool NDIlib_recv_set_tally(void* handle, Record* tally) {
    receiver(handle).setTally({.onProgram = tally->at<bool>(0), .onPreview = tally->at<bool>(1)});
    return true;
}
void NDIlib_recv_clear_connection_metadata(void*) {
    toldByReceiver.clear();
}
void NDIlib_recv_add_connection_metadata(void* handle, Record* metadata) {
    add(receiver(handle), toldByReceiver, metadata);
}
bool NDIlib_recv_ptz_is_supported(void* handle) {
    return receiver(handle).isPTZSupported();
}
bool NDIlib_recv_ptz_pan_tilt(void* handle, float pan, float tilt) {
    receiver(handle).steer({NDIPTZCommand::PanTilt, pan, tilt});
    return true;
}
bool NDIlib_recv_ptz_pan_tilt_speed(void* handle, float pan, float tilt) {
    receiver(handle).steer({NDIPTZCommand::PanTiltSpeed, pan, tilt});
    return true;
}
bool NDIlib_recv_ptz_zoom(void* handle, float zoom) {
    receiver(handle).steer({NDIPTZCommand::Zoom, zoom});
    return true;
}
// The speed of the zoom, and storing, are missing, as from an old version.
bool NDIlib_recv_ptz_recall_preset(void* handle, int preset, float speed) {
    receiver(handle).steer({NDIPTZCommand::RecallPreset, speed, 0, preset});
    return true;
}

void* NDIlib_send_create(Record* wishes) {
    return standIn->makeSender(wishes->text(0), wishes->text(8)).release();
}
void NDIlib_send_destroy(void* handle) {
    delete &sender(handle);
}
int NDIlib_send_get_no_connections(void* handle, uint32_t) {
    return sender(handle).connectionCount();
}
void NDIlib_send_send_video_v2(void* handle, Record* video) {
    const int height = video->at<int>(4), stride = video->at<int>(48);
    sender(handle).send(
        NDIVideoFrame{.width = video->at<int>(0),
                      .height = height,
                      .fourCC = video->at<uint32_t>(8),
                      .frameRateNumerator = video->at<int>(12),
                      .frameRateDenominator = video->at<int>(16),
                      .aspectRatio = video->at<float>(20),
                      .timecode = video->at<int64_t>(32),
                      .data = QByteArray::fromRawData(video->at<const char*>(40), qsizetype(height) * stride),
                      .lineStride = stride});
}
void NDIlib_send_send_audio_v2(void* handle, Record* audio) {
    const int channels = audio->at<int>(4), stride = audio->at<int>(32);
    sender(handle).send(
        NDIAudioFrame{.sampleRate = audio->at<int>(0),
                      .channelCount = channels,
                      .sampleCount = audio->at<int>(8),
                      .timecode = audio->at<int64_t>(16),
                      .data = QByteArray::fromRawData(audio->at<const char*>(24), qsizetype(channels) * stride),
                      .channelStride = stride});
}
bool NDIlib_send_get_tally(void* handle, Record* tally, uint32_t) {
    const auto changed = sender(handle).changedTally();
    if (changed) tally->at<bool>(0) = changed->onProgram, tally->at<bool>(1) = changed->onPreview;
    return changed.has_value();
}
int NDIlib_send_capture(void* handle, Record* metadata, uint32_t) {
    const auto frame = sender(handle).capture();
    if (frame) fill(metadata, *frame);
    return frame ? 3 : 0;
}
void NDIlib_send_free_metadata(void*, Record* metadata) {
    delete[] metadata->at<char*>(16);
}
void NDIlib_send_clear_connection_metadata(void*) {
    toldBySender.clear();
}
void NDIlib_send_add_connection_metadata(void* handle, Record* metadata) {
    add(sender(handle), toldBySender, metadata);
}
void NDIlib_send_set_failover(void* handle, Record* source) {
    sender(handle).setFailover(source ? std::optional(source->source()) : std::nullopt);
}

} // extern "C"
