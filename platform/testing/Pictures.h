// Looks at windows and views as they are drawn.
#pragma once

#include <QString>

class QWidget;

namespace vela::testing {

// Draws the view in one and in two pixels a point. A failure of the test when a part stays undrawn or the whole is
// light, as windows are dark everywhere. With VELA_GALLERY set, the pictures are kept in that folder.
void checkPictures(QWidget& view, const QString& name);

} // namespace vela::testing
