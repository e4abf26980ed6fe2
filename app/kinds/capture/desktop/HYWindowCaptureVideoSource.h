#pragma once

#include "app/core/sources/SourceControls.h"
#include "app/kinds/capture/cropping/Cropped.h"
#include "app/kinds/capture/desktop/DesktopSource.h"
#include "platform/capture/WindowInfo.h"

namespace vela {

// One window of another program, also while it is covered, less its crop edges, and on request that program's sound.
// A window that was closed is found again by its owner and title; until then there is no picture.
class HYWindowCaptureVideoSource : public Cropped<DesktopSource>, public HYSourceChoosing {
    using Self = HYWindowCaptureVideoSource;

public:
    using Cropped::Cropped;
    static const Fields fields;

    // The choice, as a WindowInfo's dictionary; empty for none. Only kept where the desktop's dialog picks.
    Property<QVariantMap> window{this, "window", {}, &Self::windowDidChange};
    Property<bool> captureWindowAudio{this, "captureWindowAudio", false, &Self::soundDidChange};
    Computed<QString> ownerName{this, "ownerName", {"window"}, [this] { return windowInfo().ownerName; }};
    Computed<QString> windowTitle{this, "windowTitle", {"window"}, [this] { return windowInfo().title; }};
    // The chosen window, or the one that was opened in its place.
    WindowInfo windowInfo() const;
    // Null while nothing is captured.
    VideoFrameRef uncroppedVideoFrame() const { return uncroppedVideoFrame_; }

    QString summaryLine() const override;
    QVariantMap getPerformanceData() const override;
    void setupAsNewSource() override;
    Result<void> setupWithProperties(const QVariantMap& properties) override;
    QVariantMap dictionaryRepresentation() const override;
    void addSourceSpecificAPIData(QVariantMap& attributes) const override;
    void updateWithAPIData(const QVariantMap& attributes) override;
    Result<void> checkChoices(const QVariantMap& attributes) const override;

protected:
    void setup() override;
    Token capture(CaptureReceiver receiver) override;
    QString findObstacle() const override;
    void didCapture(const VideoFrameRef& frame) override;
    void didFail(const Error& error) override;
    bool capturesSound() const override { return captureWindowAudio; }
    std::function<int()> soundProcess() const override;

private:
    void soundDidChange() { restartSound(); }
    void windowDidChange();
    // The one that remote control names; the present one when it names none. An error when it isn't there.
    Result<QVariantMap> windowNamedIn(const QVariantMap& attributes) const;
    VideoFrameRef cropped(const VideoFrameRef& frame);

    Property<QVariantMap> laterWindow_{this, "laterWindow"}; // empty while it is the chosen one
    Property<VideoFrameRef> uncroppedVideoFrame_{this, "uncroppedVideoFrame"};
    mutable std::atomic<int> heardProcess_ = 0; // 0 while the window has not been found
    // Members of the queue.
    uint32_t shownWindow_ = 0;
    bool isCroppedAway_ = false;
    std::vector<Token> cropObservers_;
};

} // namespace vela
