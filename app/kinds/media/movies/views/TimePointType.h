#pragma once

namespace vela {

// An end of the range of a film that plays.
enum class TimePointType { In, Out };

} // namespace vela
