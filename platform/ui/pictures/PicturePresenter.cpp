#include "platform/ui/pictures/PicturePresenter.h"

#include "platform/graphics/Canvas.h"
#include "platform/threads/ThreadChecks.h"
#include "platform/ui/pictures/PictureOverlay.h"
#include "platform/ui/pictures/X11Answer.h"

#include <fcntl.h>
#include <xcb/shm.h>
#include <xcb/xcb.h>

namespace vela {

namespace {

auto geometryOf(xcb_connection_t* connection, uint32_t window) {
    return owned(xcb_get_geometry_reply(connection, xcb_get_geometry(connection, window), nullptr));
}

// Over a network no file can be passed, and the attempt would end the connection.
bool canShareMemory(xcb_connection_t* connection) {
    const auto* extension = xcb_get_extension_data(connection, &xcb_shm_id);
    return extension && extension->present && qEnvironmentVariable("DISPLAY").startsWith(':');
}

bool drawFitted(const PixelBufferRef& picture, const std::shared_ptr<PixelBuffer>& target) {
    if (!target) return false;
    Canvas canvas(target);
    canvas.clear(Qt::black);
    if (picture) {
        QRect area({}, picture->size().scaled(target->size(), Qt::KeepAspectRatio));
        area.moveCenter(QRect({}, target->size()).center());
        canvas.drawImage(Image(picture), QRectF(area));
    }
    return bool(canvas.finish());
}

} // namespace

std::shared_ptr<PicturePresenter> PicturePresenter::forWindow(uint32_t window,
                                                              std::shared_ptr<PictureOverlay> overlay) {
    xcb_connection_t* connection = xcb_connect(nullptr, nullptr);
    const auto geometry = geometryOf(connection, window);
    if (geometry && (geometry->depth == 24 || geometry->depth == 32) &&
        xcb_get_setup(connection)->image_byte_order == XCB_IMAGE_ORDER_LSB_FIRST)
        return std::make_shared<PicturePresenter>(connection, window, std::move(overlay));
    xcb_disconnect(connection);
    return nullptr;
}

PicturePresenter::PicturePresenter(xcb_connection_t* connection, uint32_t window,
                                   std::shared_ptr<PictureOverlay> overlay)
    : connection_(connection), window_(window), context_(xcb_generate_id(connection)), overlay_(std::move(overlay)) {
    xcb_create_gc(connection_, context_, window_, 0, nullptr);
}

PicturePresenter::~PicturePresenter() {
    xcb_disconnect(connection_);
}

void PicturePresenter::present(std::function<PixelBufferRef()> picture) {
    {
        std::lock_guard lock(mutex_);
        picture_.swap(picture);
    }
    redraw();
}

void PicturePresenter::redraw() {
    if (std::lock_guard lock(mutex_); std::exchange(isDue_, true)) return;
    queue_.async([self = shared_from_this()] {
        std::unique_lock lock(self->mutex_);
        self->isDue_ = false;
        const auto picture = self->picture_;
        lock.unlock();
        self->draw(picture ? picture() : nullptr);
    });
}

void PicturePresenter::draw(const PixelBufferRef& picture) {
    requireCurrent(queue_);
    // With its answer the display is also done with the picture before.
    const auto geometry = geometryOf(connection_, window_);
    while (owned(xcb_poll_for_event(connection_))) {
    } // complaints about a window that has gone
    if (!geometry) return;
    const QSize size(geometry->width, geometry->height);
    if (overlay_ && !overlay_->covered().isEmpty()) {
        if (const auto fitted = PixelBuffer::create(size); drawFitted(picture, fitted))
            overlay_->present({fitted, QRect({}, size)});
        return;
    }
    if (!target_ || target_->size() != size) resizeTarget(size);
    if (drawFitted(picture, target_)) send(geometry->depth);
}

void PicturePresenter::resizeTarget(QSize size) {
    if (segment_) xcb_shm_detach(connection_, std::exchange(segment_, 0));
    target_ = PixelBuffer::createShared(size);
    if (!target_ || !canShareMemory(connection_)) return;
    const int descriptor = fcntl(target_->descriptor(), F_DUPFD_CLOEXEC, 0); // the library closes it
    if (descriptor < 0) return;
    const uint32_t segment = xcb_generate_id(connection_);
    if (!owned(xcb_request_check(connection_, xcb_shm_attach_fd_checked(connection_, segment, descriptor, true))))
        segment_ = segment;
}

// Rows go with their padding, which falls outside the window.
void PicturePresenter::send(uint8_t depth) {
    const int rowLength = target_->bytesPerRow(), height = target_->height();
    const auto paddedWidth = uint16_t(rowLength / 4);
    if (segment_) {
        xcb_shm_put_image(connection_, window_, context_, paddedWidth, uint16_t(height), 0, 0,
                          uint16_t(target_->width()), uint16_t(height), 0, 0, depth, XCB_IMAGE_FORMAT_Z_PIXMAP, false,
                          segment_, 0);
    } else {
        const int rowsAtOnce = std::max(1, 250000 / rowLength); // every display takes a request of that size
        for (int y = 0; y < height; y += rowsAtOnce) {
            const int rows = std::min(rowsAtOnce, height - y);
            xcb_put_image(connection_, XCB_IMAGE_FORMAT_Z_PIXMAP, window_, context_, paddedWidth, uint16_t(rows), 0,
                          int16_t(y), 0, depth, uint32_t(rows * rowLength), target_->row(y));
        }
    }
    xcb_flush(connection_);
}

} // namespace vela
