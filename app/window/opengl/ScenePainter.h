#pragma once

#include "app/window/opengl/HYOpenGLContext.h"
#include "app/window/opengl/HYShader.h"
#include "platform/ui/pictures/PictureOverlay.h"

namespace vela {

// Draws scenes into one window with the chosen card, on a queue of its own. Any thread; never waits.
class ScenePainter : public std::enable_shared_from_this<ScenePainter> {
public:
    enum class Report {
        Ready,  // it has a context, and waits for a window
        Unable, // no card is to be used, or it has failed or hangs; nothing more is drawn
    };
    // Reports come on the main thread, and none after `close`.
    explicit ScenePainter(std::function<void(Report)> report) : report_(std::move(report)) {}

    // In this order.
    void prepare();
    void setWindow(uintptr_t window);
    // A screen that is too slow gets only the latest.
    void draw(PictureOverlay::Scene scene);
    // Main thread, where `done` is called once the window may go.
    void close(Block done);

private:
    void run(bool (ScenePainter::*step)());
    void fail(const QString& reason);
    void send(Report report);
    bool makeContext();
    bool attachWindow();
    bool drawLatest();
    bool paint(const PictureOverlay::Scene& scene, QSize size);
    void upload(const PixelBuffer& picture);

    std::function<void(Report)> report_; // the main thread's
    const Queue queue_{QStringLiteral("ScenePainter"), Queue::Serial, Queue::Quality::UserInteractive};
    std::atomic<bool> hasEnded_ = false;
    std::atomic<uintptr_t> window_ = 0;
    std::atomic<double> deadline_ = 0; // of the step that runs; 0 without one

    // The queue's.
    std::unique_ptr<HYOpenGLContext> context_;
    HYShader shader_;
    unsigned pictureTexture_ = 0, colorTexture_ = 0;
    QSize textureSize_, windowSize_;
    double patience_ = 60;

    std::mutex mutex_; // for this
    std::optional<PictureOverlay::Scene> waiting_;
};

} // namespace vela
