#pragma once

#include "platform/capture/CaptureRun.h"
#include "platform/pipewire/PipeWireContext.h"

#include <spa/param/video/raw.h>
#include <spa/pod/builder.h>

namespace vela {

// Reads the pictures of one PipeWire node, on the thread of the run.
class PipeWireReader {
public:
    // Delivers that area of the pictures, or with an empty one all.
    PipeWireReader(CaptureRun& run, int descriptor, uint32_t node, const QRect& area);
    ~PipeWireReader();
    PipeWireReader(const PipeWireReader&) = delete;
    // The pictures that it asks for.
    static const spa_pod* wish(spa_pod_builder& builder);

    // Until the run is interrupted, the node goes, or `hasClosed` says so.
    Result<void> read(const std::function<bool()>& hasClosed);

private:
    void connect(uint32_t node);
    void takeFormat(const spa_pod* format); // null when there is none any more
    void takeBuffers();
    void deliver(const spa_buffer& buffer);

    CaptureRun& run_;
    const QRect area_;
    pw_loop* loop_ = nullptr;
    PipeWireContext context_;
    pw_core* core_ = nullptr;
    pw_stream* stream_ = nullptr;
    spa_hook listener_{};
    spa_video_info_raw format_{};
    std::optional<Clock::time_point> lostFormat_;
    Error error_;
};

} // namespace vela
