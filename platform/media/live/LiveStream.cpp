#include "platform/media/live/LiveStream.h"

#include "platform/media/live/LiveTracks.h"
#include "platform/media/live/RawPictures.h"
#include "platform/threads/HostClock.h"

extern "C" {
#include <libavformat/avformat.h>
}
#include <netdb.h>
#include <set>

namespace vela {

namespace {

constexpr double longestSilence = 5; // s
constexpr int bufferSize = 64 * 1024;

using Server = std::pair<QByteArray, int>;

// What the library makes of an RTSP address.
Server serverIn(const char* address) {
    char host[1024];
    int port = -1;
    av_url_split(nullptr, 0, nullptr, 0, host, sizeof host, &port, nullptr, 0, address);
    return {host, port < 0 ? 554 : port};
}

std::set<std::string> addressesOf(const QByteArray& host) {
    std::set<std::string> addresses;
    addrinfo* found = nullptr;
    if (getaddrinfo(host.constData(), nullptr, nullptr, &found) != 0) return addresses;
    for (const addrinfo* each = found; each; each = each->ai_next) {
        char text[NI_MAXHOST];
        if (getnameinfo(each->ai_addr, each->ai_addrlen, text, sizeof text, nullptr, 0, NI_NUMERICHOST) == 0)
            addresses.insert(text);
    }
    freeaddrinfo(found);
    return addresses;
}

// Cameras call themselves by number, also where the user has a name for them. May wait for the names.
bool areSame(const Server& one, const Server& other) {
    if (one == other || one.second != other.second) return one == other;
    const auto addresses = addressesOf(one.first);
    return std::ranges::any_of(addressesOf(other.first), [&](const auto& each) { return addresses.contains(each); });
}

class Reader {
public:
    explicit Reader(const LiveStream& stream) : stream_(stream), deadline_(hostSeconds() + stream.patience) {}
    ~Reader() {
        input_.reset();
        if (bytes_) av_freep(&bytes_->buffer);
        avio_context_free(&bytes_);
    }

    Result<void> play() {
        if (const int status = open(); status < 0) return failure("Cannot open the stream", status);
        LiveTracks tracks(stream_, raw_ ? &*raw_ : nullptr);
        const LibavPtr<AVPacket> packet(av_packet_alloc());
        int status = packet ? 0 : AVERROR(ENOMEM);
        while (!isOver() && (status >= 0 || status == AVERROR(EAGAIN) || status == AVERROR_INVALIDDATA) && !hasEnded_) {
            status = av_read_frame(input_.get(), packet.get());
            if (status < 0) continue;
            if (tracks.take(*input_->streams[packet->stream_index], *packet)) {
                deadline_ = hostSeconds() + longestSilence;
                bytesInVain_ = 0;
            }
            av_packet_unref(packet.get());
        }
        if (isOver() || (status != AVERROR_EOF && !hasEnded_)) return failure("Cannot read the stream", status);
        tracks.finish();
        return {};
    }

private:
    int open() {
        AVFormatContext* input = avformat_alloc_context();
        if (!input) return AVERROR(ENOMEM);
        asked_ = input;
        input->interrupt_callback = {[](void* self) { return int(static_cast<Reader*>(self)->mustEnd()); }, this};
        AVDictionary* options = nullptr;
        if (stream_.read) {
            if (qstrcmp(stream_.format, "avi") == 0)
                raw_.emplace([this](std::span<uint8_t> into) { return fill(into); });
            const auto read = [](void* self, uint8_t* into, int size) {
                return static_cast<Reader*>(self)->read({into, size_t(size)});
            };
            auto* buffer = static_cast<uint8_t*>(av_malloc(bufferSize));
            input->pb = bytes_ = avio_alloc_context(buffer, bufferSize, 0, this, read, nullptr, nullptr);
            av_dict_set(&options, "protocol_whitelist", "none", 0);
        } else {
            av_dict_set(&options, "rtsp_transport", "tcp", 0);
            av_dict_set(&options, "protocol_whitelist", "tcp,rtp", 0);
        }
        const QByteArray address = stream_.rtspAddress ? (*stream_.rtspAddress)->toUtf8() : QByteArray("");
        granted_ = serverIn(address.constData());
        const int status = avformat_open_input(&input, address.constData(),
                                               av_find_input_format(stream_.read ? stream_.format : "rtsp"), &options);
        asked_ = nullptr;
        av_dict_free(&options);
        input_.reset(input);
        // The reader of AVI keeps the place of each packet that lies behind the last place it knows. Those of a feed
        // would fill the memory within days.
        for (unsigned i = 0; raw_ && input && i < input->nb_streams; ++i)
            av_add_index_entry(input->streams[i], INT64_MAX, 0, 0, 0, AVINDEX_KEYFRAME);
        return status;
    }

    // The library follows a camera that sends it to another server, and gives that one the login. It asks here before
    // it says a word there.
    bool mustEnd() {
        if (stream_.rtspAddress && asked_ && asked_->url && sentTo_.isEmpty()) {
            if (const Server server = serverIn(asked_->url); areSame(server, granted_))
                granted_ = server; // so that its name is looked up once
            else
                sentTo_ = server.first + ':' + QByteArray::number(server.second);
        }
        return !sentTo_.isEmpty() || isOver();
    }

    int read(std::span<uint8_t> into) {
        if (!raw_) return receive(into);
        const auto count = raw_->read(into);
        return count ? int(*count) : isOver() ? AVERROR_EXIT : AVERROR_EOF;
    }

    bool fill(std::span<uint8_t> into) {
        while (!into.empty()) {
            const int count = receive(into);
            if (count < 0) return false;
            into = into.subspan(size_t(count));
        }
        return true;
    }

    int receive(std::span<uint8_t> into) {
        while (!isOver()) {
            const std::optional<size_t> count = stream_.read(into);
            hasEnded_ = !count;
            if (!count) return AVERROR_EOF;
            bytesInVain_ += *count;
            if (*count > 0) return int(*count);
        }
        return AVERROR_EXIT;
    }

    bool isOver() {
        const double now = hostSeconds(), sinceLook = now - std::exchange(lookedAt_, now);
        if (sinceLook > 1) deadline_ += sinceLook; // the program itself stood still
        return stream_.isCancelled() || now > deadline_;
    }

    Result<void> failure(const QString& what, int status) {
        if (stream_.isCancelled() || hasEnded_) return {};
        if (!sentTo_.isEmpty())
            return mediaError(QStringLiteral("The camera sends us to %1. Enter that address if you trust it.")
                                  .arg(QString::fromUtf8(sentTo_)));
        if (bytesInVain_ > size_t(bufferSize) / 4) return mediaError("What is sent holds no picture or sound.");
        // A packet that was still under way may have put the deadline off again.
        return isOver() || status == AVERROR_EXIT ? mediaError("Nothing is being sent.") : mediaError(what, status);
    }

    const LiveStream& stream_;
    double deadline_, lookedAt_ = hostSeconds();
    size_t bytesInVain_ = 0; // since the last sample
    bool hasEnded_ = false;
    std::optional<RawPictures> raw_;
    AVIOContext* bytes_ = nullptr;
    AVFormatContext* asked_ = nullptr; // while it is opened
    Server granted_;
    QByteArray sentTo_; // another server
    LibavPtr<AVFormatContext> input_;
};

} // namespace

Result<void> LiveStream::play() const {
    return Reader(*this).play();
}

} // namespace vela
