#pragma once

namespace vela {

// Who needs a source's pictures. A source that serves several renders for the first of Program, Preview, Embedded and
// CropPreview.
enum HYRenderingTarget : unsigned {
    HYRenderingTargetNone = 0, // nobody: switching a source on or off for it does nothing
    HYRenderingTargetPreview = 1,
    HYRenderingTargetProgram = 2,
    HYRenderingTargetCropPreview = 3, // the cropping view in a window source's settings
    HYRenderingTargetEmbedded = 4,    // a film inside a playlist
};

} // namespace vela
