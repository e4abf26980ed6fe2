#pragma once

#include "app/core/show/Reach.h"
#include "app/core/sources/kinds/HYFileReferenceSource.h"

#include <QImage>

namespace vela {

class ImageAnimation;

// Shows a still or animated image. A still one is filtered once and costs nothing for a frame; an animation plays from
// its beginning while the source is active. Where there are hundreds of photos, those that nobody shows keep a small
// picture, and read their file when somebody does.
class HYImageVideoSource : public HYFileReferenceSource {
public:
    using HYFileReferenceSource::HYFileReferenceSource;
    // Without a file, so it can't be restored. The show may be null.
    static Ref<HYImageVideoSource> withImage(const Ref<Show>& show, const QImage& image, const QString& name = {});
    // Also of a file that is missing or no image.
    static Ref<HYImageVideoSource> withFileReference(const Ref<Show>& show, const Ref<HYFileReference>& file);
    static QStringList supportedUTITypes();

    // Observed by its name; null while there is none. Photos may have fewer pixels than their file, and far fewer while
    // nobody shows them.
    QImage image() const { return image_; }
    void setImage(const QImage& image);
    // False, and the image stays, when the file is missing or can't be decoded. Photos, and what lies on a disk that
    // may be slow, come later.
    bool loadImageFromFileReference();
    bool isMissing() const { return image().isNull(); }
    bool animationIsRunning() const;

    HYSourceCategory category() const override { return HYSourceCategory::Media; }
    HYVideoSourceType type() const override { return HYVideoSourceType::Still; }
    bool isAudioSource() const override { return false; }
    bool hasAlpha() const override { return image().hasAlphaChannel(); }
    QSize expectedVideoFrameSize() const override;
    MediaTime expectedFrameRate() const override { return {1, 1}; }
    QString sortKeyLevel1() const override { return QStringLiteral("E"); }
    QString summaryLine() const override;
    QIcon defaultLayerSettingIcon() const override;
    void updateQuicklookInformation() override;
    QStringList fileTypes() const override { return supportedUTITypes(); }
    void fileReferenceDidChange() override;
    void fileIsBack() override {} // it follows the status by itself
    // A script may have drawn another picture there.
    void fileWasNamedAgain() override { loadImageFromFileReference(); }
    // Fails without a file.
    Result<void> setupWithProperties(const QVariantMap& properties) override;
    QVariantMap dictionaryRepresentation() const override;

    bool shouldUseFrameScheduler() const override { return false; }
    bool bringFirstPicture() override;
    void cycleWithLayerTime(double time, double frameDuration) override;
    QStringList keyPathsAffecting(const QString& key) const override;

protected:
    void setup() override;
    void didActivate() override;
    void didDeactivate() override;

private:
    struct Content;
    struct Loads;
    struct Origin;
    std::optional<Origin> origin() const; // nothing while there is no file to read
    void forgetLoads();
    void readLater(const Origin& origin); // with the mutex held
    bool take(const Content& content, uint64_t load);
    void setContent(const Content& content);
    void restWith(const QImage& small);
    QSize programSize() const;
    void showIcon(const QImage& picture);
    void setIsPlaying(bool isPlaying);
    void restartAnimation(); // with the mutex held
    void handOnCurrentFrame();

    Property<QImage> image_{this, "image"};
    Token urlObservation_, statusObservation_, reachObservation_, sizeObservation_;

    std::recursive_mutex handOnMutex_; // keeps frames in their order; taken before the other
    mutable std::mutex mutex_;         // for the rest
    std::shared_ptr<Loads> loads_;
    QSize size_ = {0, 0};              // as which the image is shown, or will be
    std::shared_ptr<const void> room_; // that it takes
    VideoFrameRef stillFrame_, handedOn_;
    Reach reach_; // of a drawing that names other files
    QByteArray animationBytes_;
    std::shared_ptr<ImageAnimation> animation_;
    bool isPlaying_ = false;
    bool rests_ = false; // it has only its small picture
};

} // namespace vela
