#include "app/core/audio/waveforms/HYAudioWaveformGenerator.h"

#include <QEvent>
#include <QPainter>
#include <QTimerEvent>

namespace vela {

namespace {

// Turns until it goes.
class Spinner : public QWidget {
public:
    explicit Spinner(QWidget* parent) : QWidget(parent) {
        setFixedSize(22, 22);
        startTimer(1000 / spokes);
    }

protected:
    void timerEvent(QTimerEvent*) override {
        ++turn_;
        update();
    }
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.translate(11, 11);
        for (int i = 0; i < spokes; ++i) {
            QColor color = palette().color(QPalette::WindowText);
            color.setAlphaF(float((i + spokes - turn_ % spokes) % spokes + 1) / spokes);
            painter.setPen(QPen(color, 2, Qt::SolidLine, Qt::RoundCap));
            painter.drawLine(QPointF(0, -5), QPointF(0, -9));
            painter.rotate(-360.0 / spokes);
        }
    }

private:
    static constexpr int spokes = 12;
    int turn_ = 0;
};

} // namespace

void LXAudioWaveformBufferView::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    const QByteArray values = waveformBuffer ? waveformBuffer->sampleData() : QByteArray();
    if (values.isEmpty()) {
        painter.fillRect(rect(), window()->palette().window());
        return;
    }
    painter.fillRect(rect(), backgroundColor);
    // The painter's units: one for each value across, 128 up.
    painter.setRenderHint(QPainter::Antialiasing);
    painter.translate(0, height());
    painter.scale(width() / double(values.size()), -height() / 128.0);
    QPolygonF wave{{0, 0}};
    for (qsizetype i = 0; i < values.size(); ++i) wave << QPointF(double(i), values[i]);
    wave << QPointF(double(values.size() - 1), 0);
    painter.setPen(Qt::NoPen);
    painter.setBrush(waveformColor);
    if (quasiBipolar) {
        painter.translate(0, 64);
        painter.scale(1, 0.5);
        painter.drawPolygon(wave);
        painter.scale(1, -1);
    }
    painter.drawPolygon(wave);
}

bool LXAudioWaveformBufferView::eventFilter(QObject* host, QEvent* event) {
    if (event->type() == QEvent::Resize && host == parent()) setGeometry(parentWidget()->rect());
    return QWidget::eventFilter(host, event);
}

HYAudioWaveformGenerator::HYAudioWaveformGenerator(const QUrl& url)
    : waveformBuffer_(LXAudioWaveformBuffer::initBugFixedWaveformBufferWithURL(url)) {}

HYAudioWaveformGenerator::~HYAudioWaveformGenerator() {
    delete activityIndicator_;
}

void HYAudioWaveformGenerator::fillWithWaveform(QWidget& view) {
    qDeleteAll(view.findChildren<LXAudioWaveformBufferView*>(Qt::FindDirectChildrenOnly));
    generatorView_ = new LXAudioWaveformBufferView(&view);
    generatorView_->setGeometry(view.rect());
    generatorView_->show();
    view.installEventFilter(generatorView_);
    if (!waveformBuffer_) return;
    waveformBuffer_->setDelegate(weak_from_this());
    const double duration = waveformBuffer_->duration();
    if (!(duration > 0) || view.width() <= 0) return; // nothing would ever arrive
    waveformBuffer_->loadWaveformWithSampleRate(view.width() / duration, {0, duration});
    activityIndicatorTimer_ =
        Timer::once(Queue::main(), Seconds(0.5), [weak = weak_from_this(), host = QPointer<QWidget>(&view)] {
            auto generator = weak.lock();
            if (!generator || !host) return;
            delete generator->activityIndicator_;
            generator->activityIndicator_ = new Spinner(host);
            generator->activityIndicator_->move(host->width() / 2 - 11, host->height() / 2 - 11);
            generator->activityIndicator_->show();
        });
}

void HYAudioWaveformGenerator::didLoadAudioWaveformBuffer(LXAudioWaveformBuffer&, double, const LXTimeRange&, uint64_t,
                                                          uint64_t) {
    activityIndicatorTimer_.cancel();
    delete activityIndicator_;
    if (!generatorView_) return;
    generatorView_->waveformBuffer = waveformBuffer_;
    generatorView_->update();
}

} // namespace vela
