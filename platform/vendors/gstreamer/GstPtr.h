#pragma once

#include <gst/gst.h>
#include <memory>

namespace vela {

// What is no GObject needs an overload of its own.
struct GstUnref {
    void operator()(GstCaps* caps) const { gst_caps_unref(caps); }
    void operator()(GstMessage* message) const { gst_message_unref(message); }
    void operator()(GstPromise* promise) const { gst_promise_unref(promise); }
    void operator()(GstSample* sample) const { gst_sample_unref(sample); }
    void operator()(GstStructure* structure) const { gst_structure_free(structure); }
    void operator()(void* object) const { g_object_unref(object); }
};
template <class T> using GstPtr = std::unique_ptr<T, GstUnref>;

} // namespace vela
