// A web source in a bare show, and a server with a page for it.
#pragma once

#include "app/core/rendering/NMVideoFrame.h"
#include "app/core/show/Show.h"
#include "app/kinds/capture/web/HYWebBrowserSource.h"
#include "app/kinds/capture/web/WebPageHost.h"
#include "platform/testing/LocalServer.h"
#include "platform/testing/Testing.h"

#include <gtest/gtest.h>

namespace vela::testing {

class WebSourceTest : public ::testing::Test {
protected:
    static constexpr QRgb red = 0xffff0000, green = 0xff00ff00, white = 0xffffffff;

    WebSourceTest() {
        source->originalWebViewSize = QSize(400, 200);
        source->websiteURL = server.url("/");
    }
    ~WebSourceTest() override { source->cleanup(); }

    static bool eventually(const std::function<bool()>& condition) { return spinUntil(condition, 60'000); }
    QImage picture() const {
        const auto frame = source->videoFrame();
        return frame ? PixelBuffer::image(frame->imageBuffer()) : QImage();
    }
    bool shows(QPoint place, QRgb color) const {
        return eventually([&] {
            const QImage now = picture();
            return now.valid(place) && now.pixel(place) == color;
        });
    }

    std::atomic<bool> isServerBroken = false;
    // A red square of 100 at the top left of a white page. A click on it makes it green, and is noted in the address.
    LocalServer server{[this](const LocalServer::Request&, LocalServer::Client& client) {
        client.answer(isServerBroken ? 503 : 200, R"(<!doctype html><body style="margin:0; background:white">
            <div style="width:100px; height:100px; background:red" onclick="this.style.background = '#0f0';
                location.hash = [event.x, event.y, event.shiftKey, event.metaKey, event.altKey]"></div>)",
                      {"Content-Type: text/html"});
    }};
    const Ref<Show> show = make<Show>();
    const Ref<HYWebBrowserSource> source = make<HYWebBrowserSource>(show);
};

} // namespace vela::testing
