#pragma once

#include "platform/object/Object.h"

namespace vela {

// What the show-state button asks of a document's show controller, whose key "showState" it observes.
class HYShowStateProvider : public Object {
public:
    enum Property : unsigned { HighestLiveState = 0, StartsWithShow = 1, StopsWithShow = 2 };
    enum OutputType : unsigned {
        AudioOutput = 0,
        Recording = 1,
        Stream = 2,
        Playout = 3,
        NDISender = 4,
        Fullscreen = 5,
        PartnerCall = 6,
        ImageWriter = 7,
        FileUploader = 8
    };
    // Over all outputs of that type: the highest HYLiveState, or whether any starts or stops with the show.
    virtual QVariant getValueOfProperty(unsigned property, unsigned outputType) const = 0;
};

// Posted with the show controller as sender.
inline const QString HYShowControllerOutputDestinationStateDidChangeNotification =
    QStringLiteral("HYShowControllerOutputDestinationStateDidChangeNotification");
inline const QString HYShowControllerOutputDestinationStartStopOptionsDidChangeNotification =
    QStringLiteral("HYShowControllerOutputDestinationStartStopOptionsDidChangeNotification");

} // namespace vela
