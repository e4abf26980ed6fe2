// A bare show on a simulated desktop: two displays and a window, whose pixels tell where they lie.
#pragma once

#include "app/core/rendering/NMVideoFrame.h"
#include "app/core/sources/tests/RepositoryFixture.h"
#include "app/kinds/capture/desktop/HYScreenCaptureVideoSource.h"
#include "app/kinds/capture/desktop/HYWindowCaptureVideoSource.h"
#include "platform/capture/SimulatedScreens.h"

namespace vela::testing {

class DesktopTest : public RepositoryTest {
protected:
    DesktopTest() {
        undo->setGroupsByEvent(true);
        for (const DisplayInfo& display : {first, second}) screens->setDisplay(display, ruler(display.frame.size()));
        openWindow(editor);
        Screens::setShared(screens);
    }
    ~DesktopTest() override {
        repository->cleanup();
        EXPECT_EQ(screens->streamCount(), 0);
        Screens::setShared(nullptr);
    }

    static QImage ruler(QSize size) {
        QImage picture(size, QImage::Format_RGB32);
        for (int y = 0; y < size.height(); ++y)
            for (int x = 0; x < size.width(); ++x) picture.setPixel(x, y, qRgb(x, y, 0));
        return picture;
    }
    void openWindow(const WindowInfo& window) const { screens->setWindow(window, ruler(window.bounds.size())); }
    // Whether the source comes to show that part of its ruler; an empty one is no picture.
    static bool shows(const HYSource& source, const QRect& part) {
        const auto place = [](QRgb pixel) { return QPoint(qRed(pixel), qGreen(pixel)); };
        return spinUntil([&] {
            const auto frame = source.videoFrame();
            if (!frame) return part.isEmpty();
            const QImage picture = PixelBuffer::image(frame->imageBuffer());
            return picture.size() == part.size() &&
                   QRect(place(picture.pixel(0, 0)), place(picture.pixel(picture.rect().bottomRight()))) == part;
        });
    }
    bool hasStreams(int count) const {
        return spinUntil([&] { return screens->streamCount() == count; });
    }
    template <typename Kind> Ref<Kind> addNew() const {
        UndoDisabled undoDisabled(show->undo);
        const auto source = make<Kind>(show);
        source->setupAsNewSource();
        repository->insertSource(source);
        return source;
    }
    template <typename Kind> static Ref<Kind> restored(QVariantMap stored) {
        const auto source = make<Kind>(nullptr);
        stored["identifier"] = source->identifier();
        EXPECT_TRUE(source->setupWithProperties(stored));
        return source;
    }

    const std::shared_ptr<SimulatedScreens> screens = std::make_shared<SimulatedScreens>();
    const DisplayInfo first{7, "DP-1", {0, 0, 240, 200}}, second{9, "HDMI-1", {240, 0, 160, 120}};
    const WindowInfo editor{41, "Editor", "Notes", 100, {10, 10, 200, 150}, "first run"};
};

} // namespace vela::testing
