#include "app/kinds/writers/views/RecordingPreview.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "platform/media/Asset.h"
#include "platform/media/PreviewPlayer.h"
#include "platform/ui/Button.h"
#include "platform/ui/Images.h"

#include <QMouseEvent>
#include <QPainter>
#include <QSlider>

namespace vela {

namespace {
constexpr int stepsPerSecond = 100;
}

class RecordingPreview::Picture : public QWidget {
public:
    explicit Picture(Block clicked) : clicked_(std::move(clicked)) {
        setMinimumSize(480, 270);
        setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
    }
    void setImage(const QImage& image) {
        image_ = image;
        update();
    }

protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        painter.fillRect(rect(), themeFor(this).wellColor);
        QRect place({}, image_.size().scaled(size(), Qt::KeepAspectRatio));
        place.moveCenter(rect().center());
        painter.setRenderHint(QPainter::SmoothPixmapTransform);
        painter.drawImage(place, image_);
    }
    void mousePressEvent(QMouseEvent* event) override {
        if (event->button() == Qt::LeftButton) clicked_();
    }

private:
    const Block clicked_;
    QImage image_;
};

RecordingPreview::RecordingPreview() : audio_(make<HYPreviewAudioViewController>(monitorSettings_)) {
    addAction("playOrPause:", [this](auto&) { playOrPause(); });
}

RecordingPreview::~RecordingPreview() = default;

QWidget* RecordingPreview::loadView() {
    Form form(this);
    form.wide(picture_ = new Picture([this] { playOrPause(); }));
    playButton_ = symbolButton("TransportPlay", "playOrPause:", "Play or pause", FormRow::controlHeight);
    position_ = new QSlider(Qt::Horizontal);
    position_->setAccessibleName("Position");
    QObject::connect(position_, &QSlider::sliderMoved, [this](int position) {
        isAtEnd_ = false;
        if (player_) player_->seek(MediaTime(position, stepsPerSecond));
    });
    form.wide(playButton_).add(position_);
    form.child(audio_);
    return form.view();
}

bool RecordingPreview::isPlaying() const {
    return player_ && player_->rate() > 0;
}

void RecordingPreview::show(const QStringList& files) {
    if (files == files_) return;
    files_ = files;
    play(files.value(0));
}

void RecordingPreview::play(const QString& path) {
    path_ = path;
    timeObserver_.reset();
    stateObserver_.reset();
    if (player_) player_->pause();
    player_ = nullptr;
    if (path.isEmpty()) return;

    view();
    isAtEnd_ = false;
    picture_->setImage({});
    position_->setValue(0);
    readDuration();
    player_ = make<PreviewPlayer>(path);
    audio_->setPlayer(player_);
    player_->setEndHandler([this] { didEnd(); });
    timeObserver_ = player_->addPeriodicTimeObserver(0.1, [this](const MediaTime& time) {
        if (!position_->isSliderDown()) position_->setValue(int(time.seconds() * stepsPerSecond));
    });
    stateObserver_ = player_->rate.observe(this, [this](double rate) {
        playButton_->setIcon(imageNamed(rate > 0 ? "TransportPause" : "TransportPlay"));
        if (player_->error()) didEnd(); // as of a file on a disk that was pulled out
    });
    const auto isWaiting = std::make_shared<std::atomic<bool>>(); // a picture for a main thread that is busy
    player_->setVideoHandler([weak = weakOf(this), path, isWaiting](const SampleBufferRef& sample) {
        if (!sample->image || isWaiting->exchange(true)) return;
        Queue::main().async([weak, path, isWaiting, image = PixelBuffer::image(PixelBuffer::bgra(sample->image))] {
            *isWaiting = false;
            if (const auto self = weak.lock(); self && self->path_ == path) self->picture_->setImage(image);
        });
    });
    player_->play();
}

void RecordingPreview::didEnd() {
    const QString next = files_.value(files_.indexOf(path_) + 1);
    isAtEnd_ = next.isEmpty();
    if (isAtEnd_) return;
    Queue::main().async([weak = weakOf(this), ended = player_, next] { // which is still telling of its end
        if (const auto self = weak.lock(); self && self->player_ == ended) self->play(next);
    });
}

void RecordingPreview::playOrPause() {
    if (!player_) return;
    if (isPlaying()) return player_->pause();
    if (isAtEnd_) return play(files_.first());
    player_->play();
}

// The disk may be slow, or a network's.
void RecordingPreview::readDuration() {
    static const auto& queue = *new Queue(QStringLiteral("recording preview"));
    position_->setEnabled(false);
    queue.async([weak = weakOf(this), path = path_] {
        const auto asset = Asset::open(path);
        const MediaTime duration = asset ? (*asset)->duration() : MediaTime();
        if (!duration.isNumeric()) return;
        Queue::main().async([weak, path, duration] {
            const auto self = weak.lock();
            if (!self || self->path_ != path) return;
            self->position_->setRange(0, int(duration.seconds() * stepsPerSecond));
            self->position_->setEnabled(true);
        });
    });
}

} // namespace vela
