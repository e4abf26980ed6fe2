#pragma once

#include "app/core/rendering/HYRenderingEngine.h"

#include <QWidget>

namespace vela {

class HYAudioControl;
class HYAudioGraph;
class HYClickableTextField;

// Shows the pictures of an engine, whole and in their proportions, and hands mouse and keys to its compositions.
// Pictures are scaled on a queue of the view's own, and left out while two are on their way: neither the engine nor the
// main thread waits for the other. Main thread.
class HYRenderingEngineView : public QWidget {
public:
    enum class BackgroundStyle { Black = 0, Checkerboard = 1, Stripes = 2 };

    explicit HYRenderingEngineView(QWidget* parent = nullptr);
    ~HYRenderingEngineView() override;

    // Held weakly; null for none.
    void updateRenderingEngine(const Ref<HYRenderingEngine>& engine);
    Ref<HYRenderingEngine> renderingEngine() const { return engine_.lock(); }
    // The engine is resumed only as often as this view has paused it.
    void pause();
    void resume();

    // What shines through the picture.
    void setBackgroundStyle(BackgroundStyle style);
    void setOutputMirrored(bool isMirrored);
    // A red frame: this is on air.
    void setDrawProgramOutIndicator(bool draws);
    void setShowSourceLabel(bool shows);
    HYClickableTextField* sourceLabel() const { return sourceLabel_; }
    std::function<void(QMouseEvent&)> receivedClickOnSourceLabel;
    // The meter shows the program mix of the graph, which is held weakly and set first.
    void setShowAudioMeter(bool shows);
    Weak<HYAudioGraph> audioGraph;

    // Where a picture of that size stands in a view of that size.
    static QRect viewport(QSize picture, QSize view);

protected:
    bool event(QEvent* event) override;
    bool eventFilter(QObject* window, QEvent* event) override;
    void paintEvent(QPaintEvent*) override;

private:
    class Scaler;

    void reshape(bool isShown);
    void showPicture(const PixelBufferRef& picture);
    void layOutOverlays();
    void push(const RendererEvent& event, QPointF place);

    const Ref<Scaler> scaler_;
    Weak<HYRenderingEngine> engine_;
    int pauseCount_ = 0;
    double backingScale_ = 1;
    PixelBufferRef picture_; // as large as it is shown, in pixels of the screen
    BackgroundStyle backgroundStyle_ = BackgroundStyle::Black;
    bool drawProgramOutIndicator_ = false, isRightButtonDown_ = false, isExposed_ = true;
    QPointF mousePlace_;
    HYClickableTextField* const sourceLabel_;
    HYAudioControl* audioLevelMeter_ = nullptr;
};

} // namespace vela
