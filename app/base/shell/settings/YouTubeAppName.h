#pragma once

#include <QString>

namespace vela {

// By which registration the application signs in to YouTube: "customAppIdentifier" when the user defaults hold one,
// else "velaCast" or "velaCast2019b", the names of the built-in ones. "Unknown: " and the name for any other that the
// user defaults or the online defaults ask for.
QString resolveYouTubeAppName();

} // namespace vela
