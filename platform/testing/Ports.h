// Ports for servers that a test starts later, or in another program.
#pragma once

namespace vela::testing {

// A port that nothing on this machine listens at, neither by TCP nor by UDP. It belongs to this process until that
// ends: no other test gets it, and no connection takes it by chance.
int reservedPort();

} // namespace vela::testing
