#pragma once

#include "platform/audio/AudioUnit.h"

#include <QWidget>

namespace vela {

// A slider with its value for each parameter of a unit. It also shows changes that come from elsewhere. Main thread.
class AudioUnitParameterView : public QWidget {
public:
    // Asked again and again, as the engine may put another unit into the place of one. There is one at first.
    using Unit = std::function<std::shared_ptr<AudioUnit>()>;
    explicit AudioUnitParameterView(Unit unit, const QSize& size = {150, 150});

protected:
    void enterEvent(QEnterEvent*) override { follow(); }

private:
    void addParameter(const AudioParameterInfo& info);
    // Answers the unit of now, which is the one that is shown from here on. Null when there is none any more.
    std::shared_ptr<AudioUnit> follow();

    const Unit unit_;
    std::weak_ptr<AudioUnit> shown_;
    std::vector<std::pair<AudioParameterInfo, std::function<void(float)>>> rows_;
    std::vector<Token> observations_;
};

} // namespace vela
