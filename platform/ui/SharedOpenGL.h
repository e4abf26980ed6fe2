#pragma once

namespace vela {

// Lets OpenGL contexts share what they hold, which the web engine asks for. To be called on the main thread before the
// engine's library is opened. It is not done at launch because it takes longer than opening the first window.
void shareOpenGLContexts();

} // namespace vela
