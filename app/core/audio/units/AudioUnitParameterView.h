#pragma once

#include "platform/audio/AudioUnit.h"

#include <QWidget>

namespace vela {

// A slider with its value for each parameter of a unit. It also shows changes that come from elsewhere. Main thread.
class AudioUnitParameterView : public QWidget {
public:
    explicit AudioUnitParameterView(const std::shared_ptr<AudioUnit>& unit, const QSize& size = {150, 150});

private:
    void addParameter(const std::shared_ptr<AudioUnit>& unit, const AudioParameterInfo& info);
    std::vector<Token> observations_;
};

} // namespace vela
