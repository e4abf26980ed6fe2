#pragma once

#include <QStringList>

namespace vela {

// The titles of the curves of FloatUtility::interpolateValue, for menus.
inline const QStringList easingTitles{"Linear",          "Quadratic in",       "Quadratic out", "Quadratic in out",
                                      "Cubic in",        "Cubic out",          "Cubic in out",  "Exponential in",
                                      "Exponential out", "Exponential in out", "Sine in",       "Sine out",
                                      "Sine in out"};

} // namespace vela
