#pragma once

namespace vela {

class Show;

// Gives the show's sources whose cameras are away others of their models, each its own. Cameras with serial numbers are
// never confused. Of all others nobody knows which is which once they have changed their sockets, so they go by the
// order of these, and only if there is one for each source. A camera that is plugged in but silent is waited for.
// Happens by itself when a show was opened or a camera came, and no more come.
void findStandInCameras(Show& show);

} // namespace vela
