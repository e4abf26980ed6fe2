#pragma once

namespace vela {

class HYStreamingService;

// Tells the maker where the stream can be watched: only when the user has agreed and has an account there, and once
// until `publicURLHasBeenSubmitted` is cleared. Main thread; returns at once.
void submitPublicStreamingURLNow(HYStreamingService& service);

} // namespace vela
