#pragma once

#include "platform/frames/PixelBuffer.h"
#include "platform/threads/Queue.h"

struct xcb_connection_t;

namespace vela {

class PictureOverlay;

// Draws pictures into a window of the X display, fitted on black, on a queue and over a connection of its own: nothing
// of it waits for the main thread. A display that is too slow gets only the latest picture. Any thread; never waits.
class PicturePresenter : public std::enable_shared_from_this<PicturePresenter> {
public:
    // Null when the display can't be reached, or does not take our pixels as they are. While the overlay, if any,
    // covers the window, the pictures go to that.
    static std::shared_ptr<PicturePresenter> forWindow(uint32_t window, std::shared_ptr<PictureOverlay> overlay);
    PicturePresenter(xcb_connection_t* connection, uint32_t window, std::shared_ptr<PictureOverlay> overlay);
    ~PicturePresenter();
    PicturePresenter(const PicturePresenter&) = delete;

    // The function is called when the picture is drawn, and again for each `redraw`. No picture is black.
    void present(std::function<PixelBufferRef()> picture);
    void redraw();

private:
    void draw(const PixelBufferRef& picture);
    void resizeTarget(QSize size);
    void send(uint8_t depth);

    xcb_connection_t* const connection_;
    const uint32_t window_, context_;
    const std::shared_ptr<PictureOverlay> overlay_;
    const Queue queue_{QStringLiteral("presentQueue"), Queue::Serial, Queue::Quality::UserInteractive};
    // The queue's.
    std::shared_ptr<PixelBuffer> target_;
    uint32_t segment_ = 0; // the target as the display knows it; 0 when they share no memory

    std::mutex mutex_; // for the rest
    std::function<PixelBufferRef()> picture_;
    bool isDue_ = false;
};

} // namespace vela
