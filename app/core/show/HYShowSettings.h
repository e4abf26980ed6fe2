#pragma once

#include "platform/frames/MediaTime.h"
#include "platform/object/Property.h"

#include <QSize>

namespace vela {

class Show;

// The format of a show's pictures and sound, and its schedule. Changed on the main thread, with undo; read on any.
class HYShowSettings : public Object {
public:
    // Without a show: for trying values out. Those leave no trace.
    explicit HYShowSettings(const Ref<Show>& show = nullptr);

    Property<int> width, height;
    Property<MediaTime> frameRate; // the duration of a frame
    Property<double> audioSampleRate;
    Property<int> channelCount; // neither stored nor undone
    // Seconds. The duration includes both offsets; 0 is a show without a fixed end.
    Property<double> duration{this, "duration", 0.0};
    Property<bool> durationCountsDown{this, "durationCountsDown", false};
    Property<double> startOffset{this, "startOffset", 0.0}, endOffset{this, "endOffset", 0.0};
    Property<bool> openDocumentInKioskMode{this, "openDocumentInKioskMode", false};
    Property<bool> ignoreChangesWhenClosingDocument{this, "ignoreChangesWhenClosingDocument", false};

    // Something runs that depends on the format and the schedule: the show, or an output. Both can only be read then.
    Property<bool> areInUse{this, "areInUse", false};

    QSize videoDimensions() const { return {width(), height()}; }
    QSizeF videoSize() const { return videoDimensions(); }
    static int minWidth();
    static int minHeight();
    static int maxWidth();
    static int maxHeight();

    QVariantMap dictionaryRepresentation() const;
    // What is missing or can't be stays as it is.
    void fillWithDictionaryRepresentation(const QVariantMap& dictionary);
    // Format and schedule, without a show.
    Ref<HYShowSettings> copy() const;

    enum DurationCheck { DurationIsValid = 0, RevertChange = 1, AdjustDuration = 2 };
    // Asks the user when the offsets don't fit into the duration.
    DurationCheck showDurationDoesValidate() const;
    // Capture devices without a format of their own take this size.
    void updateUserDefaultsWithVideoFormatFallback() const;

protected:
    void setup() override;

private:
    const Weak<Show> show_;
    std::vector<Token> tokens_;
};

} // namespace vela
