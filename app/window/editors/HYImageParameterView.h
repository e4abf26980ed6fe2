#pragma once

#include "platform/frames/PixelBuffer.h"
#include "platform/object/Object.h"
#include "platform/ui/DragAndDrop.h"

#include <QWidget>
#include <functional>
#include <vector>

namespace vela {

class Button;
class HYAudioControl;
class HYClickableTextField;
class HYSource;
class ViewController;
struct Trouble;

// The small live monitor of one source, with its name, tally, level and camera controls, and a place to drop sources,
// outputs and files. The source works for the preview while the well is shown and not paused. Frames are scaled away
// from the main thread, and left out while one is on its way. Main thread.
class HYImageParameterView : public QWidget {
    Q_OBJECT
public:
    explicit HYImageParameterView(QWidget* parent = nullptr);
    ~HYImageParameterView() override;

    // Null for none. A source that is removed from its show gives way to the None source.
    void updateSource(const Ref<HYSource>& source);
    const Ref<HYSource>& source() const { return source_; }

    void pauseUpdating();
    void resumeUpdating();

    // All off at first, but for the border.
    void setShowTallyLight(bool shows);
    void setShowSourceLabel(bool shows);
    void setShowPTZControls(bool shows);
    void setShowAudioMeter(bool shows);
    void setDrawBorder(bool draws);
    void setOutputMirrored(bool isMirrored); // only tests call it

    // Whether the drag is of use; with `performActions` it was dropped. Without this nothing can be dropped.
    std::function<bool(const DragInfo& drag, bool performActions)> processDragOperation;
    std::function<void(QMouseEvent&)> receivedClick;
    // True when that has dealt with it.
    std::function<bool(QMouseEvent&)> receivedClickOnSourceLabel;

    HYClickableTextField* sourceLabelTextField() const { return sourceLabel_; }
    bool showsDragHighlight() const { return showsDragHighlight_; }

protected:
    bool event(QEvent* event) override;
    void paintEvent(QPaintEvent*) override;

private:
    class Feed;
    void observeSource();
    void updateActivation();
    void updateUIOverlays();
    void updateAudioMeter();
    void updatePTZControls();
    void layOutOverlays();
    void orderPictures();
    void handleDrag(QDropEvent& event);
    void setShowsDragHighlight(bool shows);
    void drawTrouble(QPainter& painter, const Trouble& trouble) const;
    void drawBorder(QPainter& painter) const;

    Ref<HYSource> source_, activatedSource_;
    Ref<Feed> feed_; // while the source is activated
    PixelBufferRef picture_;
    std::vector<Token> sourceTokens_;
    Token removalToken_;
    bool isShown_ = false, isPaused_ = false, showsDragHighlight_ = false;
    bool showTallyLight_ = false, showPTZControls_ = false, showAudioMeter_ = false;
    bool drawBorder_ = true, outputMirrored_ = false;
    HYClickableTextField* const sourceLabel_;
    HYAudioControl* audioLevelMeter_ = nullptr;
    Ref<ViewController> ptzControls_;
    QList<Button*> recallButtons_;
};

// A kind of source that can be steered adds the controls that lie over its picture with `addView` in this role.
inline const QString PTZControlsViewRole = QStringLiteral("ptzControls");

} // namespace vela
