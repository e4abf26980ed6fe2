#pragma once

#include "app/core/audio/waveforms/LXAudioWaveformBuffer.h"

#include <QColor>
#include <QPointer>
#include <QWidget>

namespace vela {

// Draws an overview of sound over its whole size.
class LXAudioWaveformBufferView : public QWidget {
    Q_OBJECT
public:
    using QWidget::QWidget;

    Ref<LXAudioWaveformBuffer> waveformBuffer;
    bool quasiBipolar = true; // mirrored about the middle, else standing on the lower edge
    QColor backgroundColor = QColor::fromRgbF(0.28627452f, 0.5254902f, 0.8117647f);
    QColor waveformColor = QColor::fromRgbF(0.16078432f, 0.3137255f, 0.5411765f);

protected:
    void paintEvent(QPaintEvent* event) override;
    bool eventFilter(QObject* host, QEvent* event) override; // follows the size of the host
};

// Fills a view with the waveform of a file, and shows a spinner there when that takes longer. Belongs to the main
// thread; hold it by std::shared_ptr.
class HYAudioWaveformGenerator : public LXAudioWaveformBufferDelegate,
                                 public std::enable_shared_from_this<HYAudioWaveformGenerator> {
public:
    explicit HYAudioWaveformGenerator(const QUrl& url);
    ~HYAudioWaveformGenerator() override;

    void fillWithWaveform(QWidget& view);

    void didLoadAudioWaveformBuffer(LXAudioWaveformBuffer& buffer, double sampleRate, const LXTimeRange& range,
                                    uint64_t first, uint64_t count) override;

private:
    const Ref<LXAudioWaveformBuffer> waveformBuffer_;
    QPointer<LXAudioWaveformBufferView> generatorView_;
    QPointer<QWidget> activityIndicator_;
    Timer activityIndicatorTimer_;
};

} // namespace vela
