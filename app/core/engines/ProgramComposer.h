#pragma once

#include "app/core/engines/TallyReport.h"
#include "app/core/layers/LayerStack.h"
#include "platform/graphics/Image.h"

#include <future>
#include <list>

namespace vela {

class Canvas;
class HYProgramRenderingEngine;
class PictureWork;

// Draws the frames of the program: the layers that are on air, from the bottom up, with all that their compositions
// are told and all that they answer. Layers that are off are looked at only when the stack has changed. Used by the
// engine's thread alone.
class ProgramComposer {
public:
    explicit ProgramComposer(HYProgramRenderingEngine& engine);

    // Holds the stack's rendering lock while the compositions run. Null without memory.
    PixelBufferRef renderLayers(Show& show, double time);

private:
    using Layer = LayerStack::Layer;
    struct Frame;

    void followStack(Show& show);
    void markObscuredLayers(bool hasStackChanged);
    void warmUpLayers(const Frame& frame);
    void warmUp(HYVideoLayer& layer, const Frame& frame) const;
    void renderLayersOnAir(Frame& frame);
    void renderLayer(const Layer& layer, Frame& frame);
    void feedPictureBelow(const Layer& layer, const HYVideoLayerSetting& setting, Frame& frame) const;
    void feedFrameInputs(HYVideoLayer& layer, const Frame& frame) const;
    void readOutputs(HYVideoLayer& layer, HYVideoLayerSetting& setting, Frame& frame);
    void keepPictureBelow(const Frame& frame);

    // Passes a composition's wish to start or stop the show to the main thread, one at a time.
    class ShowRequest {
    public:
        void send(Show& show, void (*action)(Show&));

    private:
        const std::shared_ptr<std::atomic<bool>> isPending_ = std::make_shared<std::atomic<bool>>(false);
    };

    HYProgramRenderingEngine& engine_;
    std::shared_ptr<const LayerStack::Arrangement> arrangement_;
    int coveringIndex_ = 0; // of the topmost layer that hides all below it; beyond the end for none
    const HYVideoLayer* previewedLayer_ = nullptr; // only compared
    int previewedIndex_ = -1;
    Weak<HYVideoLayer> keeperOfPictureBelow_;
    // Needs its first render, before which the pictures that its composition brings along are decoded elsewhere.
    struct ColdLayer {
        Weak<HYVideoLayer> layer;
        std::future<std::vector<PixelBufferRef>> pictures; // invalid if there are none
        std::shared_ptr<PictureWork> decoding;             // null then
    };
    std::list<ColdLayer> coldLayers_;
    TallyReport tally_;
    ShowRequest startRequest_, stopRequest_;
};

} // namespace vela
