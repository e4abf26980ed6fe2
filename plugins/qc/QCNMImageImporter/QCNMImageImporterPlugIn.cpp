#include "platform/composition/OutsideCalls.h"
#include "platform/composition/PlugIn.h"
#include "platform/composition/WorkerResult.h"
#include "platform/data/Files.h"
#include "platform/graphics/PictureFile.h"
#include "platform/net/HttpClient.h"
#include "platform/threads/Log.h"

#include <QBuffer>
#include <QImageReader>

namespace vela {

namespace {

constexpr qint64 largestFile = 100'000'000;
constexpr Seconds longestLoad{120}, longestUnwantedLoad{3};

Result<Image> decoded(const Result<QByteArray>& bytes, bool isStrangers) {
    QString cause = bytes.error().localizedDescription();
    if (bytes) {
        QBuffer buffer(const_cast<QByteArray*>(&*bytes));
        QImageReader reader(&buffer);
        reader.setAutoTransform(true); // upright, as the camera noted it
        const bool isRefused = isStrangers && namesOtherFiles(*bytes);
        const QImage picture = isRefused ? QImage() : readPicture(reader);
        if (!picture.isNull()) return Image(picture);
        cause = isRefused ? QStringLiteral("The drawing names other files.") : reader.errorString();
    }
    velaLog(LogCompositions, 2, QStringLiteral("No image can be imported: %1").arg(cause));
    return Error("NSOSStatusErrorDomain", -50); // the one failure that authors are told of
}

// What an address such as "data:image/png;base64,…" holds.
QByteArray contentOf(const QString& dataAddress) {
    const qsizetype comma = dataAddress.indexOf(u',');
    const QByteArray content = QByteArray::fromPercentEncoding(dataAddress.mid(comma + 1).toUtf8());
    return QStringView(dataAddress).left(comma).endsWith(u";base64", Qt::CaseInsensitive)
               ? QByteArray::fromBase64(content)
               : content;
}

} // namespace

// Loads one picture from a file or the web, beside the rendering.
class QCNMImageImporterPlugIn : public Patch {
public:
    QCNMImageImporterPlugIn() : Patch(TimeMode::Idle) {}
    ~QCNMImageImporterPlugIn() override {
        result_->cancel();
        task_.cancel();
    }

private:
    Input<QString> inputImageLocation{this, "inputImageLocation", "", {.name = "Image Location"}};
    Input<bool> inputUpdateSignal{this, "inputUpdateSignal", false, {.name = "Update Signal"}};
    Output<Image> outputImage{this, "outputImage", {.name = "Image"}};
    Output<double> outputDownloadProgress{this, "outputDownloadProgress", {.name = "Download Progress"}};
    Output<bool> outputDoneSignal{this, "outputDoneSignal", {.name = "Done Signal"}};
    Output<QString> outputError{this, "outputError", {.name = "Error"}};
    // Tells whose picture it is: while another one loads, the last stays.
    Output<QString> outputPictureLocation{this, "outputPictureLocation", {.name = "Picture Location"}};
    // Whose picture could not be loaded, when that was the last one.
    Output<QString> outputFailedLocation{this, "outputFailedLocation", {.name = "Failed Location"}};

    bool execute(const Execution& frame) override {
        if (inputImageLocation.changed() || (inputUpdateSignal.changed() && inputUpdateSignal)) isPending_ = true;
        if (const auto answer = result_->collect(outputDoneSignal)) {
            isLoading_ = false;
            publish(*answer, frame);
        }
        // A load goes on for a while, so that something is seen also where locations change faster than they load.
        if (isLoading_ && inputImageLocation() != loadedLocation_ && !std::exchange(isEnding_, true))
            queue_.after(longestUnwantedLoad, [task = task_] { task.cancel(); });
        if (!isLoading_ && isPending_ && PictureLoading::isAllowed()) load();
        if (inputImageLocation().isEmpty()) show({}, {});
        return true;
    }

    void show(const Image& picture, const QString& location) {
        outputImage = picture;
        outputPictureLocation = location;
    }

    void publish(const Result<Image>& answer, const Execution& frame) {
        outputDownloadProgress = answer ? 1 : 0;
        outputFailedLocation = answer ? QString() : loadedLocation_;
        if (answer) {
            show(*answer, loadedLocation_); // after a failure the last picture stays
        } else {
            outputError = answer.error().localizedDescription();
            frame.logMessage(QStringLiteral("Image Import error: %1").arg(outputError()));
        }
    }

    void load() {
        isPending_ = false;
        const QString location = inputImageLocation;
        if (location.isEmpty()) return;
        isLoading_ = true;
        isEnding_ = false;
        loadedLocation_ = location;
        const QUrl url(location);
        const bool isFromWeb = url.scheme() == "http" || url.scheme() == "https",
                   isData = location.startsWith(u"data:");
        const bool isStrangers = isFromWeb || isData;
        const auto finish = [result = result_, request = result_->begin(),
                             isStrangers](const Result<QByteArray>& bytes) {
            result->finish(request, decoded(bytes, isStrangers));
        };
        if (isData) return queue_.async([finish, location] { finish(contentOf(location)); });
        if (isFromWeb) {
            HttpRequest request{.url = url, .sizeLimit = largestFile};
            if (!OutsideCalls::areAllowed()) request.headers.set(OutsideCalls::OnlyPictures, "1");
            task_ = sendRequest(request, queue_, [finish](const Result<HttpAnswer>& answer) {
                if (!answer)
                    finish(answer.error());
                else if (!answer->isSuccess())
                    finish(Error(UrlErrorDomain, UrlErrorBadServerResponse));
                else
                    finish(answer->body);
            });
            queue_.after(longestLoad, [task = task_] { task.cancel(); });
            return;
        }
        const QString path = url.isLocalFile() ? url.toLocalFile() : location;
        queue_.async([finish, path] { finish(readFile(path, largestFile)); });
    }

    const std::shared_ptr<WorkerResult<Image>> result_ = std::make_shared<WorkerResult<Image>>();
    const Queue queue_{"QCNMImageImporter"};
    HttpTask task_;
    QString loadedLocation_;
    bool isPending_ = false, isLoading_ = false, isEnding_ = false;
};

VELA_PLUGIN(QCNMImageImporterPlugIn,
            {"NM Image Importer",
             "Fetches asynchronously an image from the web or a local file. Hint: Local files are "
             "only the path like /Users/..., remote locations starts with http.",
             {},
             {},
             {PatchReach::Pictures, "inputImageLocation"}})

} // namespace vela
