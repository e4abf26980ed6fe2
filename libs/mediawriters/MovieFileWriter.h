#pragma once

#include "libs/mediawriters/EncodingWriter.h"
#include "platform/media/MovieWriter.h"
#include "platform/object/Granted.h"

namespace vela {

// What writers of movie and sound files have in common. While it records, the file plays up to about a second ago; when
// the finish handler runs it is closed and complete. A file that exists is never touched. A recording whose file is
// moved or deleted tells `FileGone` within seconds: it is whole in its new place, and what was deleted is written
// again. One that is about to grow larger than its disk takes tells `EFBIG`, and one whose disk is about to be full
// `ENOSPC`: both are whole, too. All take what comes until they are finished.
class MovieFileWriter : public EncodingWriter {
public:
    ~MovieFileWriter() override;
    static constexpr int FileGone = 1; // of the WriterErrorDomain
    // Among the statistics: how much of the recording waits for the disk, in whole seconds.
    static inline const QString secondsWaitingForDisk = QStringLiteral("SecondsWaitingForDisk");
    // Where the recording lies in the end.
    QUrl URL() const override;
    // A disk that does not answer for so long ends the recording, or its start. 30 s at first.
    void setPatience(Seconds patience) { patience_ = clockSpan(patience); }
    // Before the start: a file of so many bytes is large enough, whatever its disk takes.
    void setLargestSize(int64_t bytes) { largestSize_ = bytes; }
    // Before the start: with less room on its disk the recording ends.
    void setLeastRoom(int64_t bytes) { leastRoom_ = bytes; }

protected:
    MovieFileWriter(const QString& name, const QUrl& url, MovieWriter::Container container);

private:
    void openOutput(CompletionHandler opened) override;
    void write(const SampleBufferRef& coded) override;
    void closeOutput(CompletionHandler closed) override;
    void onOutput(std::function<void(MovieFileWriter&)> work); // in order, and notes since when it runs
    bool isStuck();                                            // stays so
    void tellWaiting();
    struct Answer;
    void waitFor(const std::shared_ptr<Answer>& answer);
    // The functions that follow run on the output queue.
    Result<void> begin();
    void append(const SampleBufferRef& coded);
    void finish(const CompletionHandler& closed);
    void tellSize();
    void checkPlace();
    void askForNextFile(const Error& reason);
    bool lacksRoom();
    void writeAgain(int deletedFile, CompletionHandler written);

    const QUrl url_;
    const MovieWriter::Container container_;
    const Queue output_;
    std::atomic<Clock::duration> patience_{std::chrono::seconds(30)};
    std::atomic<int64_t> waitingBytes_{0};
    std::atomic<double> givenUntil_{0}, writtenUntil_{0};                // seconds of the recording
    std::atomic<Clock::time_point> busySince_{Clock::time_point::max()}; // the output queue, with one piece of work
    std::atomic<bool> isStuck_{false};
    std::unique_ptr<MovieWriter> movie_; // while the file is open; this and the rest belong to the output queue
    int videoTrack_ = -1, audioTrack_ = -1;
    int64_t toldSize_ = 0, largestSize_ = INT64_MAX;
    int64_t leastRoom_ = 32 << 20; // for the index of a whole day
    int64_t room_ = 0;             // on the disk, at the last look
    Clock::time_point checkedPlace_ = Clock::now();
    bool hasSamples_ = false;
    Error failure_;
    mutable std::mutex placeMutex_;
    QUrl place_; // another than at first
};

// Movies and sound files: "m4v", "mp4" and "m4a" by extension, any other is a QuickTime movie.
class NMMOAVFoundationURLWriter : public MovieFileWriter {
public:
    // For `make`; callers use `create`.
    explicit NMMOAVFoundationURLWriter(const QUrl& url);
    // An error when the URL names no local file.
    static Result<Ref<NMMOAVFoundationURLWriter>> create(const Granted<QUrl>& url);
};

class NMMOFLVWriter : public MovieFileWriter {
public:
    explicit NMMOFLVWriter(const QUrl& url);
    static Result<Ref<NMMOFLVWriter>> create(const QUrl& url);
};

} // namespace vela
