#pragma once

#include "app/core/outputs/HYOutputDestinationSettings.h"

namespace vela {

class HYAudioProvider;
class HYVideoProvider;

// The settings of an output that is fed with frames and a mix. The providers belong to the output.
class HYWriterOutputDestinationSettings : public HYOutputDestinationSettings {
public:
    // The audio provider may be null.
    HYWriterOutputDestinationSettings(const Ref<HYOutputDestinationContext>& context,
                                      const Ref<HYVideoProvider>& videoProvider,
                                      const Ref<HYAudioProvider>& audioProvider);

    Ref<HYVideoProvider> videoProvider() const; // observed by its name, as is the next
    Ref<HYAudioProvider> audioProvider() const;

    QVariantMap dictionaryRepresentation() const override;
    void restoreWithDictionary(const QVariantMap& dictionary) override;

private:
    Property<Weak<Object>> videoProvider_, audioProvider_;
};

} // namespace vela
