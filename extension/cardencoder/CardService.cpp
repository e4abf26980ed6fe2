#include "extension/cardencoder/CardService.h"

#include "extension/cardencoder/StreamWatch.h"
#include "platform/object/Try.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/ThisThread.h"

#include <algorithm>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/stat.h>

extern "C" {
#include <libavutil/frame.h>
}

namespace vela {

namespace {

constexpr int trialPictures = 24, decodedOnAir = 4; // the latter from each key frame on

Error wrongPictures() {
    return mediaError(QStringLiteral("makes wrong pictures"));
}

class Service {
public:
    Service(const CardCoder::Way& way, uint8_t* memory) : coder_(way), memory_(memory) {}
    CardAnswer handle(const CardRequest& request);

private:
    Result<CardCoder::Coded> answer(const CardRequest& request);
    Result<void> open(const CardRequest& stream);
    Result<double> tryOut(const CardRequest& stream);
    void drawKnownPicture(int number) const;
    Result<CardCoder::Coded> encode(const CardRequest& request);

    CardCoder coder_;
    uint8_t* const memory_;
    CardMemory layout_;
    LibavPtr<AVFrame> picture_; // around what lies in the memory
    StreamWatch watch_{decodedOnAir};
};

Result<void> Service::open(const CardRequest& stream) {
    picture_.reset(av_frame_alloc());
    picture_->format = AV_PIX_FMT_NV12;
    picture_->width = stream.width, picture_->height = stream.height;
    picture_->data[0] = memory_, picture_->data[1] = memory_ + layout_.colours();
    picture_->linesize[0] = picture_->linesize[1] = layout_.rowBytes();
    picture_->buf[0] = av_buffer_create(
        memory_, size_t(layout_.answer()), [](void*, uint8_t*) {}, nullptr, AV_BUFFER_FLAG_READONLY);
    return coder_.open(stream);
}

// A slope of light in colours that change, with a bar that moves.
void Service::drawKnownPicture(int number) const {
    const int width = layout_.size.width(), height = layout_.size.height(), bar = width * number / trialPictures;
    for (int y = 0; y < height; ++y) {
        uint8_t* row = memory_ + ptrdiff_t(y) * layout_.rowBytes();
        for (int x = 0; x < width; ++x) row[x] = uint8_t(x >= bar && x < bar + width / 8 ? 235 : 40 + 120 * y / height);
    }
    for (int y = 0; y < height / 2; ++y) {
        uint8_t* row = memory_ + layout_.colours() + ptrdiff_t(y) * layout_.rowBytes();
        for (int x = 0; x < width / 2; ++x) {
            row[2 * x] = uint8_t(60 + 260 * x / width);
            row[2 * x + 1] = uint8_t(200 - 100 * y / height - number);
        }
    }
}

// As on air, with a change of the data rate in the middle. Answers how many seconds a picture usually took: some may
// have waited for the processors.
Result<double> Service::tryOut(const CardRequest& stream) {
    TRY(open(stream));
    StreamWatch watch(trialPictures);
    std::vector<double> times;
    for (int i = 0; i < trialPictures; ++i) {
        drawKnownPicture(i);
        const double begin = hostSeconds();
        TRY(auto coded, coder_.encode(*picture_, i == 0, i < trialPictures / 2 ? stream.bitRate : stream.bitRate / 2));
        times.push_back(hostSeconds() - begin);
        if (!watch.isRight(coded, distantView(*picture_))) return wrongPictures();
    }
    std::ranges::nth_element(times, times.begin() + trialPictures / 2);
    return times[trialPictures / 2];
}

Result<CardCoder::Coded> Service::encode(const CardRequest& request) {
    const DistantView original = distantView(*picture_);
    const bool isKeyFrame = watch_.wantsKeyFrame(original) || request.isKeyFrame;
    TRY(auto coded, coder_.encode(*picture_, isKeyFrame, request.bitRate));
    if (!watch_.isRight(coded, original)) return wrongPictures();
    return coded;
}

Result<CardCoder::Coded> Service::answer(const CardRequest& request) {
    CardCoder::Coded coded;
    switch (request.kind) {
    case CardRequest::Name: {
        TRY(coded.sample, coder_.name());
        return coded;
    }
    case CardRequest::Try: {
        TRY(const double seconds, tryOut(request));
        coded.sample = QByteArray::number(seconds);
        return coded;
    }
    case CardRequest::Open:
        makeThreadRealtime(); // it mostly waits for the card
        TRY(open(request));
        return coded;
    case CardRequest::Encode:
        if (!picture_) break;
        return encode(request);
    }
    return mediaError(QStringLiteral("was not opened"));
}

CardAnswer Service::handle(const CardRequest& request) {
    const double begin = hostSeconds();
    layout_ = {{request.width, request.height}};
    const auto coded = answer(request);
    CardAnswer answer{.isDone = bool(coded), .seconds = hostSeconds() - begin};
    uint8_t* to = memory_ + layout_.answer();
    const auto put = [&](const QByteArray& bytes) {
        to = std::copy(bytes.begin(), bytes.end(), to);
        return int64_t(bytes.size());
    };
    if (!coded) {
        answer.size = put(coded.error().localizedDescription().toUtf8());
    } else if (coded->configuration.size() + coded->sample.size() > layout_.answerSize()) {
        answer.isDone = false;
    } else {
        answer.isKeyFrame = coded->isKeyFrame;
        answer.configurationSize = put(coded->configuration);
        answer.size = put(coded->sample);
    }
    return answer;
}

} // namespace

bool serveCard(const CardCoder::Way& way, int socket, int memoryFile) {
    struct stat status;
    if (fstat(memoryFile, &status) != 0) return false;
    void* memory = mmap(nullptr, size_t(status.st_size), PROT_READ | PROT_WRITE, MAP_SHARED, memoryFile, 0);
    if (memory == MAP_FAILED) return false;
    Service service(way, static_cast<uint8_t*>(memory));
    for (CardRequest request; recv(socket, &request, sizeof request, 0) == sizeof request;) {
        const CardAnswer answer = service.handle(request);
        if (send(socket, &answer, sizeof answer, MSG_NOSIGNAL) != sizeof answer) break;
    }
    return true;
}

} // namespace vela
