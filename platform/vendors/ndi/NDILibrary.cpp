#include "platform/vendors/ndi/NDILibrary.h"

#include "platform/threads/Log.h"

#include <QFile>
#include <atomic>
#include <cstddef>
#include <dlfcn.h>

namespace vela {

namespace {

// ---- Records of the library, as its versions for 64 bits lay them out

struct SourceRecord {
    const char *name, *address;
};

struct VideoRecord {
    int32_t width, height;
    uint32_t fourCC;
    int32_t rateNumerator, rateDenominator;
    float aspectRatio;
    int32_t frameFormat;
    int64_t timecode;
    const char* data;
    int32_t lineStride;
    const char* metadata;
    int64_t timestamp;
};

struct AudioRecord {
    int32_t sampleRate, channelCount, sampleCount;
    int64_t timecode;
    const char* data;
    int32_t channelStride;
    const char* metadata;
    int64_t timestamp;
};

struct MetadataRecord {
    int32_t length; // with the zero at the end
    int64_t timecode;
    const char* text;
};

struct TallyRecord {
    bool onProgram, onPreview;
};

struct FinderWishes {
    bool showsLocalSources;
    const char *groups, *extraAddresses;
};

struct ReceiverWishes {
    SourceRecord source;
    int32_t colorFormat, bandwidth;
    bool allowsFields;
    const char* name;
};

struct SenderWishes {
    const char *name, *groups;
    bool isPacedByVideo, isPacedByAudio;
};

static_assert(offsetof(VideoRecord, timecode) == 32 && offsetof(VideoRecord, metadata) == 56);
static_assert(offsetof(AudioRecord, channelStride) == 32 && sizeof(AudioRecord) == 56);
static_assert(offsetof(ReceiverWishes, name) == 32 && offsetof(SenderWishes, isPacedByAudio) == 17);

constexpr int32_t uyvyOrBGRA = 1, progressive = 1; // the runtime's way from video to RGB changes white
enum FrameType { NoFrame = 0, VideoFrame = 1, AudioFrame = 2, MetadataFrame = 3, ErrorFrame = 4, StatusChange = 100 };

// ---- Its functions

template <typename Signature> class Function;

// Answers nothing when the library lacks it.
template <typename Answer, typename... Arguments> class Function<Answer(Arguments...)> {
public:
    Function(void* library, const char* name)
        : call_(reinterpret_cast<Answer (*)(Arguments...)>(dlsym(library, name))) {}
    explicit operator bool() const { return call_; }
    Answer operator()(Arguments... arguments) const { return call_ ? call_(arguments...) : Answer(); }

private:
    Answer (*const call_)(Arguments...);
};

// Null for an empty text, which the library takes for its default.
class Text {
public:
    explicit Text(const QString& text) : bytes_(text.toUtf8()) {}
    operator const char*() const { return bytes_.isEmpty() ? nullptr : bytes_.constData(); }

private:
    const QByteArray bytes_;
};

MetadataRecord recordOf(const NDIMetadataFrame& frame) {
    return {int32_t(frame.text.size()) + 1, frame.timecode, frame.text.constData()};
}

NDIMetadataFrame frameOf(const MetadataRecord& record) {
    return {QByteArray(record.text), record.timecode};
}

void* libraryIn(const QString& folder) {
    for (const char* name : {"libndi.so.6", "libndi.so.5"}) {
        const QString path = folder.isEmpty() ? QString(name) : folder + '/' + name;
        if (void* library = dlopen(QFile::encodeName(path), RTLD_NOW | RTLD_LOCAL)) return library;
        // It isn't there, which is usual. What the text says in between may be translated.
        const QString reason = QString::fromLocal8Bit(dlerror());
        if (!reason.startsWith(path + ':') || !reason.endsWith(QString::fromLocal8Bit(strerror(ENOENT))))
            velaLog(LogGeneral, 1, QStringLiteral("The NDI® runtime can't be loaded: %1").arg(reason));
    }
    return nullptr;
}

} // namespace

struct NDILibrary::Functions {
    void* library;

#define VELA_NDI_FUNCTION(name, ...)                                                                                   \
    Function<__VA_ARGS__> name {                                                                                       \
        library, "NDIlib_" #name                                                                                       \
    }
    VELA_NDI_FUNCTION(initialize, bool());
    VELA_NDI_FUNCTION(version, const char*());

    VELA_NDI_FUNCTION(find_create_v2, void*(const FinderWishes*));
    VELA_NDI_FUNCTION(find_get_current_sources, const SourceRecord*(void*, uint32_t*));
    VELA_NDI_FUNCTION(find_destroy, void(void*));

    VELA_NDI_FUNCTION(recv_create_v3, void*(const ReceiverWishes*));
    VELA_NDI_FUNCTION(recv_destroy, void(void*));
    VELA_NDI_FUNCTION(recv_get_no_connections, int(void*));
    VELA_NDI_FUNCTION(recv_capture_v2, int(void*, VideoRecord*, AudioRecord*, MetadataRecord*, uint32_t));
    VELA_NDI_FUNCTION(recv_free_video_v2, void(void*, const VideoRecord*));
    VELA_NDI_FUNCTION(recv_free_audio_v2, void(void*, const AudioRecord*));
    VELA_NDI_FUNCTION(recv_free_metadata, void(void*, const MetadataRecord*));
    VELA_NDI_FUNCTION(recv_get_web_control, const char*(void*));
    VELA_NDI_FUNCTION(recv_free_string, void(void*, const char*));
    VELA_NDI_FUNCTION(recv_set_tally, bool(void*, const TallyRecord*));
    VELA_NDI_FUNCTION(recv_clear_connection_metadata, void(void*));
    VELA_NDI_FUNCTION(recv_add_connection_metadata, void(void*, const MetadataRecord*));
    VELA_NDI_FUNCTION(recv_ptz_is_supported, bool(void*));
    VELA_NDI_FUNCTION(recv_ptz_pan_tilt, bool(void*, float, float));
    VELA_NDI_FUNCTION(recv_ptz_pan_tilt_speed, bool(void*, float, float));
    VELA_NDI_FUNCTION(recv_ptz_zoom, bool(void*, float));
    VELA_NDI_FUNCTION(recv_ptz_zoom_speed, bool(void*, float));
    VELA_NDI_FUNCTION(recv_ptz_store_preset, bool(void*, int));
    VELA_NDI_FUNCTION(recv_ptz_recall_preset, bool(void*, int, float));

    VELA_NDI_FUNCTION(send_create, void*(const SenderWishes*));
    VELA_NDI_FUNCTION(send_destroy, void(void*));
    VELA_NDI_FUNCTION(send_get_no_connections, int(void*, uint32_t));
    VELA_NDI_FUNCTION(send_send_video_v2, void(void*, const VideoRecord*));
    VELA_NDI_FUNCTION(send_send_audio_v2, void(void*, const AudioRecord*));
    VELA_NDI_FUNCTION(send_get_tally, bool(void*, TallyRecord*, uint32_t));
    VELA_NDI_FUNCTION(send_capture, int(void*, MetadataRecord*, uint32_t));
    VELA_NDI_FUNCTION(send_free_metadata, void(void*, const MetadataRecord*));
    VELA_NDI_FUNCTION(send_clear_connection_metadata, void(void*));
    VELA_NDI_FUNCTION(send_add_connection_metadata, void(void*, const MetadataRecord*));
    VELA_NDI_FUNCTION(send_set_failover, void(void*, const SourceRecord*));
#undef VELA_NDI_FUNCTION
};

class NDILibrary::LibraryFinder : public Finder {
public:
    LibraryFinder(std::shared_ptr<const Functions> functions, void* finder)
        : functions_(std::move(functions)), finder_(finder) {}
    ~LibraryFinder() override { functions_->find_destroy(finder_); }

    std::vector<NDISourceRecord> currentSources() override {
        uint32_t count = 0;
        const SourceRecord* records = functions_->find_get_current_sources(finder_, &count);
        std::vector<NDISourceRecord> sources;
        for (uint32_t i = 0; records && i < count; ++i)
            sources.push_back({QString::fromUtf8(records[i].name), QString::fromUtf8(records[i].address)});
        return sources;
    }

private:
    const std::shared_ptr<const Functions> functions_;
    void* const finder_;
};

class NDILibrary::LibraryReceiver : public Receiver {
public:
    LibraryReceiver(std::shared_ptr<const Functions> functions, void* receiver)
        : functions_(std::move(functions)), receiver_(receiver) {}
    ~LibraryReceiver() override { functions_->recv_destroy(receiver_); }

    int connectionCount() override { return functions_->recv_get_no_connections(receiver_); }

    NDIFrame capture(int timeoutMilliseconds) override {
        VideoRecord video{};
        AudioRecord audio{};
        MetadataRecord metadata{};
        switch (functions_->recv_capture_v2(receiver_, &video, &audio, &metadata, uint32_t(timeoutMilliseconds))) {
        case VideoFrame:
            return NDIVideoFrame{.width = video.width,
                                 .height = video.height,
                                 .fourCC = video.fourCC,
                                 .frameRateNumerator = video.rateNumerator,
                                 .frameRateDenominator = video.rateDenominator,
                                 .aspectRatio = video.aspectRatio,
                                 .timecode = video.timecode,
                                 .data = viewOf(video.data, video.height, video.lineStride),
                                 .lineStride = video.lineStride,
                                 .memory = keep(video, functions_->recv_free_video_v2)};
        case AudioFrame:
            return NDIAudioFrame{.sampleRate = audio.sampleRate,
                                 .channelCount = audio.channelCount,
                                 .sampleCount = audio.sampleCount,
                                 .timecode = audio.timecode,
                                 .data = viewOf(audio.data, audio.channelCount, audio.channelStride),
                                 .channelStride = audio.channelStride,
                                 .memory = keep(audio, functions_->recv_free_audio_v2)};
        case MetadataFrame: {
            const auto memory = keep(metadata, functions_->recv_free_metadata);
            return frameOf(metadata);
        }
        case ErrorFrame:
            return NDIConnectionLost();
        case StatusChange:
            return NDIStatusChange();
        default:
            return {};
        }
    }

    QString webControl() override {
        const char* address = functions_->recv_get_web_control(receiver_);
        const QString text = QString::fromUtf8(address);
        if (address) functions_->recv_free_string(receiver_, address);
        return text;
    }

    void setTally(NDITally tally) override {
        const TallyRecord record{tally.onProgram, tally.onPreview};
        functions_->recv_set_tally(receiver_, &record);
    }

    void setConnectionMetadata(const std::vector<NDIMetadataFrame>& frames) override {
        functions_->recv_clear_connection_metadata(receiver_);
        for (const auto& frame : frames) {
            const MetadataRecord record = recordOf(frame);
            functions_->recv_add_connection_metadata(receiver_, &record);
        }
    }

    bool isPTZSupported() override { return functions_->recv_ptz_is_supported(receiver_); }

    void steer(const NDIPTZCommand& command) override {
        switch (command.kind) {
        case NDIPTZCommand::PanTilt:
            functions_->recv_ptz_pan_tilt(receiver_, command.first, command.second);
            break;
        case NDIPTZCommand::PanTiltSpeed:
            functions_->recv_ptz_pan_tilt_speed(receiver_, command.first, command.second);
            break;
        case NDIPTZCommand::Zoom:
            functions_->recv_ptz_zoom(receiver_, command.first);
            break;
        case NDIPTZCommand::ZoomSpeed:
            functions_->recv_ptz_zoom_speed(receiver_, command.first);
            break;
        case NDIPTZCommand::StorePreset:
            functions_->recv_ptz_store_preset(receiver_, command.preset);
            break;
        case NDIPTZCommand::RecallPreset:
            functions_->recv_ptz_recall_preset(receiver_, command.preset, command.first);
            break;
        }
    }

private:
    // The numbers come from a peer. What makes no sense with this length is refused by whoever reads the frame.
    static QByteArray viewOf(const char* data, int64_t runs, int64_t stride) {
        return data && runs > 0 && stride > 0 ? QByteArray::fromRawData(data, runs * stride) : QByteArray();
    }

    // Hands the record back when the last who holds the answer lets go.
    template <typename Record, typename Free>
    std::shared_ptr<const void> keep(const Record& record, const Free& free) const {
        return {nullptr, [receiver = receiver_, &free, record](const void*) { free(receiver, &record); }};
    }

    const std::shared_ptr<const Functions> functions_;
    void* const receiver_;
};

class NDILibrary::LibrarySender : public Sender {
public:
    LibrarySender(std::shared_ptr<const Functions> functions, void* sender)
        : functions_(std::move(functions)), sender_(sender) {}
    ~LibrarySender() override { functions_->send_destroy(sender_); }

    void send(const NDIVideoFrame& frame) override {
        const VideoRecord record{.width = frame.width,
                                 .height = frame.height,
                                 .fourCC = frame.fourCC,
                                 .rateNumerator = frame.frameRateNumerator,
                                 .rateDenominator = frame.frameRateDenominator,
                                 .aspectRatio = frame.aspectRatio,
                                 .frameFormat = progressive,
                                 .timecode = frame.timecode,
                                 .data = frame.data.constData(),
                                 .lineStride = frame.lineStride};
        functions_->send_send_video_v2(sender_, &record);
    }

    void send(const NDIAudioFrame& frame) override {
        const AudioRecord record{.sampleRate = frame.sampleRate,
                                 .channelCount = frame.channelCount,
                                 .sampleCount = frame.sampleCount,
                                 .timecode = frame.timecode,
                                 .data = frame.data.constData(),
                                 .channelStride = frame.channelStride};
        functions_->send_send_audio_v2(sender_, &record);
    }

    std::optional<NDITally> changedTally() override {
        TallyRecord tally{};
        if (!functions_->send_get_tally(sender_, &tally, 0)) return std::nullopt;
        return NDITally{.onProgram = tally.onProgram, .onPreview = tally.onPreview};
    }

    int connectionCount() override { return functions_->send_get_no_connections(sender_, 0); }

    std::optional<NDIMetadataFrame> capture() override {
        MetadataRecord record{};
        if (functions_->send_capture(sender_, &record, 0) != MetadataFrame) return std::nullopt;
        const NDIMetadataFrame frame = frameOf(record);
        functions_->send_free_metadata(sender_, &record);
        return frame;
    }

    void setConnectionMetadata(const std::vector<NDIMetadataFrame>& frames) override {
        functions_->send_clear_connection_metadata(sender_);
        for (const auto& frame : frames) {
            const MetadataRecord record = recordOf(frame);
            functions_->send_add_connection_metadata(sender_, &record);
        }
    }

    void setFailover(const std::optional<NDISourceRecord>& source) override {
        functions_->send_set_failover(sender_, nullptr);
        if (!source) return;
        const Text name(source->name), address(source->address);
        const SourceRecord record{name, address};
        functions_->send_set_failover(sender_, &record);
    }

private:
    const std::shared_ptr<const Functions> functions_;
    void* const sender_;
};

// ---- The library itself

static std::atomic<bool> isRefused = false;

bool NDILibrary::isBeyondProcessor() {
    return isRefused;
}

// It is never closed: its threads may run to the very end.
std::shared_ptr<NDIRuntime> NDILibrary::load() {
    void* library = nullptr;
    for (const char* variable : {"NDI_RUNTIME_DIR_V6", "NDI_RUNTIME_DIR_V5"})
        if (const QString folder = qEnvironmentVariable(variable); !library && !folder.isEmpty())
            library = libraryIn(folder);
    if (!library) library = libraryIn({});
    if (!library) return nullptr;
    const std::shared_ptr<NDILibrary> runtime(new NDILibrary(library));
    const auto& functions = *runtime->functions_;
    isRefused = !functions.initialize();
    if (!isRefused) return runtime;
    velaLog(LogGeneral, 1, QStringLiteral("The NDI® runtime does not run on this processor."));
    return nullptr;
}

NDILibrary::NDILibrary(void* library) : functions_(new Functions{library}) {}

QString NDILibrary::version() const {
    return QString::fromUtf8(functions_->version());
}

std::unique_ptr<NDIRuntime::Finder> NDILibrary::makeFinder(bool showsLocalSources, const QString& groups,
                                                           const QString& extraAddresses) {
    const Text groupNames(groups), addresses(extraAddresses);
    const FinderWishes wishes{showsLocalSources, groupNames, addresses};
    void* finder = functions_->find_create_v2(&wishes);
    return finder ? std::make_unique<LibraryFinder>(functions_, finder) : nullptr;
}

std::unique_ptr<NDIRuntime::Receiver> NDILibrary::makeReceiver(const NDISourceRecord& source, NDIBandwidth bandwidth) {
    const auto& functions = *functions_;
    if (!functions.recv_capture_v2 || !functions.recv_free_video_v2 || !functions.recv_free_audio_v2) return nullptr;
    // By its name the library would find a namesake too, when this one is gone.
    const Text name(source.address.isEmpty() ? source.name : QString()), address(source.address);
    const ReceiverWishes wishes{{name, address}, uyvyOrBGRA, int32_t(bandwidth), false, nullptr};
    void* receiver = functions.recv_create_v3(&wishes);
    return receiver ? std::make_unique<LibraryReceiver>(functions_, receiver) : nullptr;
}

std::unique_ptr<NDIRuntime::Sender> NDILibrary::makeSender(const QString& name, const QString& groups) {
    const Text given(name), groupNames(groups);
    const SenderWishes wishes{given, groupNames, false, false};
    void* sender = functions_->send_create(&wishes);
    return sender ? std::make_unique<LibrarySender>(functions_, sender) : nullptr;
}

} // namespace vela
