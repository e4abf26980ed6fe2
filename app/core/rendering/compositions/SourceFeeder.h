#pragma once

#include "app/core/rendering/compositions/SourceBindings.h"
#include "platform/graphics/Image.h"

#include <vector>

namespace vela {

class HYRenderer;

// Gives a renderer the pictures of its sources, and what its composition asks about them. Only what is asked for is
// fetched, and a picture only when it is another one. Used under the renderer's state lock.
class SourceFeeder {
public:
    SourceFeeder(HYRenderer& renderer, const QStringList& sourceInputKeys);

    // An input that has lost its source is emptied; others without one are not touched. `unfiltered` concerns the input
    // CompositionInputImageKey.
    void feed(const SourceBindings::Sources& sources, double time, double frameDuration, bool unfiltered);
    // Whether that would tell the renderer anything new. The sources hear the time here, too.
    bool hasNews(const SourceBindings::Sources& sources, double time, double frameDuration) const;
    // Tells all inputs that they have no source.
    void clear();
    // The next `feed` writes all pictures, changed or not.
    void forget();

private:
    enum Fact { RemainingTime, Type, Name, Identifier, TallyState, Data, Volume, Pan, Level0, Level1, Raw0, Raw1 };
    struct Input {
        QString key;
        std::vector<std::pair<Fact, QString>> facts; // those that the composition has an input for
        std::optional<Image> picture;                // the last one written
    };
    using Frame = std::shared_ptr<NMVideoFrame>;
    // Whether the input has another picture than that.
    bool lacks(const Input& input, const Frame& frame) const;
    void feedPicture(Input& input, const Frame& frame);
    void tellFacts(const Input& input, const RenderedSource* source);
    static HYAudioMeterValues meterFor(const Input& input, const RenderedSource* source);
    static QVariant fact(Fact fact, const RenderedSource* source, const HYAudioMeterValues& meter);

    HYRenderer& renderer_;
    std::vector<Input> inputs_;
};

} // namespace vela
