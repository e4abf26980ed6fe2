#pragma once

#include "app/kinds/writers/files/FileOutputDestination.h"
#include "app/kinds/writers/imagesequence/CaptureSchedule.h"
#include "app/kinds/writers/imagesequence/HYImageWriterSettings.h"

namespace vela {

// Writes the program, or one source, as still images: one at the start, or one every so many seconds. An image that is
// due while the one before is still being written is dropped.
class HYImageWriterOutputDestination : public FileOutputDestination {
public:
    using FileOutputDestination::FileOutputDestination;
    Ref<HYImageWriterSettings> imageWriterSettings() const;
    QString defaultTitle() const override { return QStringLiteral("Image Writer"); }

    void videoProviderProvidesVideoFrame(HYVideoProvider& provider, const FrameSupplier& supplier) override;

    // What was written in the latest run; changes on the main thread.
    Property<QUrl> lastImageURL{this, "lastImageURL"};
    Property<int64_t> writtenSize{this, "writtenSize"}; // bytes
    Property<int64_t> writtenFileCount{this, "writtenFileCount"}, droppedFileCount{this, "droppedFileCount"};

protected:
    void beginRun(bool goesOn, const Done& begun) override;
    void endRun(const Error& reason, bool goesOn, const Done& ended) override;
    Details detailsOfRun() const override;
    void setup() override;
    Ref<HYOutputDestinationSettings> makeSettings() override;

private:
    struct Image {
        unsigned run = 0;
        bool endsRun = false;
        int64_t dropped = 0, size = 0;
        QUrl url;      // empty when none was written
        QString taken; // the name that it should have had
        Error error;
    };
    void takePictures();
    void write(const RenderedFrameRef& frame, Image& image) const; // on the queue
    void account(const Image& image);                              // on the main thread
    void tellOfTakenName(const Image& image);

    Queue imageWritingQueue_;
    std::atomic<bool> isWriting_ = false;
    mutable std::mutex mutex_;                // for the next two, which only the main thread sets
    std::optional<CaptureSchedule> schedule_; // there while it runs
    unsigned run_ = 0;
    bool isFailing_ = false; // and the operator was told
};

// Posted with the output as sender, and under "URL" the QUrl of the last image that it ever wrote, if any.
inline const QString HYImageWriterOutputDestinationDidStopNotification =
    QStringLiteral("HYImageWriterOutputDestinationDidStopNotification");

} // namespace vela
