#pragma once

#include "app/core/engines/ShowEngine.h"

#include <set>

namespace vela {

class HYVideoLayerSetting;
class TallyReport;

// Draws the variant that the operator is editing, once for each frame of the program and at the program's time. It also
// renders other variants once, unseen, after each change, so that they learn their names and follow their signals. It
// follows the layer stack by itself: the selection, and the notice that a variant is to be rendered once. The show must
// have its stack when this is made. Its pictures are smaller than the program's where nobody sees more, and while
// nobody sees any its compositions run, but none is drawn.
class HYPreviewRenderingEngine : public ShowEngine {
public:
    HYPreviewRenderingEngine(QSize videoSize, const Ref<Show>& document);
    ~HYPreviewRenderingEngine() override;
    // Ends the rendering, lets go of the variant and switches its sources off.
    void cleanup() override;

    // From the next pass on; null for none. From any thread, as all that follows.
    void switchPreview(const Ref<HYVideoLayerSetting>& setting);
    // The variant of the latest pass.
    Ref<HYVideoLayerSetting> preview() const;
    // In one of the next passes, also when the engine is started only later. The variant is held weakly.
    void addSettingToRenderOfflineOnRenderThread(const Ref<HYVideoLayerSetting>& setting);
    // Asks the thread for a pass, if there is a variant to draw, and returns. Requests that come while it is busy make
    // one pass.
    void performRenderTasks();

    // Counted: each viewer unpauses when it appears and pauses when it goes, and the last one to go stops the drawing.
    // Before the first viewer the engine draws. Switching and rendering once go on during a pause.
    void pauseRenderingWaitUntilPaused(bool wait, double timeout) override;
    void unpauseRendering() override;

protected:
    void setup() override;

private:
    void renderingLoop() override;
    void renderPass(double time);
    void takeOver(const Ref<HYVideoLayerSetting>& next);
    QSize sizeToDraw() const;
    void renderPreviewAtTime(HYVideoLayerSetting& setting, double time);
    void renderWaitingSettings(double time, const HYVideoLayerSetting* drawn);
    void render(HYVideoLayerSetting& setting, Canvas& canvas, double time, const PixelBufferRef& below,
                const RenderArguments& arguments);
    Image getLayersBelowPlaceholderImage();

    std::vector<Token> observations_;

    // The thread's alone.
    const std::unique_ptr<TallyReport> tally_;
    Image layersBelowPlaceHolder_;

    // Under the state's mutex.
    Ref<HYVideoLayerSetting> preview_, nextPreview_;
    std::set<Weak<HYVideoLayerSetting>, std::owner_less<>> renderOfflineOnceQueue_;
    int64_t useCount_ = 0;
    bool isPassRequested_ = false, isDrawingPreview_ = false, renderingPaused_ = false;
};

} // namespace vela
