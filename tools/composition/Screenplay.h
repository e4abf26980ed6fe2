#pragma once

#include "platform/composition/CompositionRenderer.h"
#include "platform/object/Result.h"

#include <map>

namespace vela {

// What happens to the inputs of a composition while it is tried out.
class Screenplay {
public:
    // "title=Hello", or "hyIn_OnAir=false@2.5" for a change at that second. Pictures are files, structures are JSON.
    Result<void> add(const QString& assignment, const Composition& composition);
    // Renders every frame up to the last time, as on air, and answers the pictures at those times.
    std::vector<QImage> play(const CompositionRef& composition, std::vector<double> times, QSize size, double frameRate,
                             const QImage& background) const;

private:
    std::multimap<double, std::pair<QString, QVariant>> changes_; // by time
};

// All pictures on one sheet, in rows. One alone stays as it is.
QImage contactSheet(const std::vector<QImage>& pictures);
// Grey squares, to tell what is transparent.
QImage checkerboard(QSize size);

} // namespace vela
