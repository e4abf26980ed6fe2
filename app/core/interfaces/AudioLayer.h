#pragma once

#include "app/base/uikit/values/HYLiveState.h"
#include "platform/object/Object.h"

namespace vela {

class HYAudioSource;

// What the mixes know of a layer. Layers are Objects that also derive from this; the list of layers is looked through
// for them.
class AudioLayer {
public:
    virtual ~AudioLayer() = default;

    struct AudioState {
        QString identifier; // stays for the layer's life, and is stored
        bool canHaveAudio = false;
        float userControlVolume = 1; // set by the operator
        float compositionVolume = 1; // set by the layer's composition
        HYLiveState liveState = HYLiveState::Off;
        // How much of a source is heard while the layer changes to another one: the squares of both add up to 1.
        float share = 1;
    };
    // From any thread.
    virtual AudioState audioState() const = 0;
    virtual void setUserControlVolume(float volume) = 0;
    // The source whose sound the layer plays; null for none.
    virtual Ref<HYAudioSource> connectedAudioSource() const = 0;
};

// Posted on the main thread with the layer as sender. The user info names the property that changed, such as
// "userControlVolume".
inline const QString HYLayerChangeNotification = QStringLiteral("HYLayerChangeNotification");
inline const QString HYLayerChangeNotificationChange = QStringLiteral("HYLayerChangeNotificationChange");

} // namespace vela
