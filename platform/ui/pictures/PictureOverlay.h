#pragma once

#include "platform/frames/PixelBuffer.h"

#include <QColor>
#include <QRegion>

class QWidget;

namespace vela {

// Lies over a widget that shows moving pictures, and shows them in its place and in step with the screen. It may stop
// at any time, so the widget must always be able to paint the same by itself; it is told to then. Any thread; never
// waits.
class PictureOverlay {
public:
    enum class Pattern { Black = 0, Checkerboard = 1, Stripes = 2 };
    // On black. Measures are pixels of the screen.
    struct Scene {
        PixelBufferRef picture; // may be null
        QRect place;
        Pattern pattern = Pattern::Black; // shines through the picture
        double scale = 1;                 // pixels to a point
        QColor frameColor = {};           // on the picture's edge
        int frameWidth = 0;
    };

    // Null when the program has none for this display. Main thread, before the widget is shown.
    static std::shared_ptr<PictureOverlay> over(QWidget* widget);
    using Maker = std::shared_ptr<PictureOverlay> (*)(QWidget*);
    static bool setMaker(Maker maker);

    virtual ~PictureOverlay() = default;
    // Only the latest scene is drawn. It is kept, also while the overlay does not show.
    virtual void present(Scene scene) = 0;
    // The part of the widget that it hides: none of what other widgets lie on, and nothing while it does not show.
    virtual QRegion covered() const = 0;
};

} // namespace vela
