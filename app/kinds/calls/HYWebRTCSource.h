#pragma once

#include "app/core/outputs/providers/HYAudioProvider.h"
#include "app/core/sources/AudibleSource.h"
#include "app/core/sources/repository/HYHasSourceUses.h"
#include "app/kinds/calls/PartnerCall.h"

namespace vela {

// A guest who calls from a browser, and who sees the program and hears all of it but themselves. The call is open for
// as long as the source is in its show, whether or not that shows it.
class HYWebRTCSource : public AudibleSource, public HYVideoProviderDelegate, public HYHasSourceUses {
public:
    using AudibleSource::AudibleSource;
    void cleanup() override;

    static const Fields fields;
    // Admits to the show: never for the log. Of a whole link it takes the id.
    Property<QString> callID{this, "callID", {}, &HYWebRTCSource::admitID};
    // State of the call, only to be read. The last three are there once the source is set up as a new or a stored one.
    Property<bool> connectedToPeer{this, "connectedToPeer"};
    Property<Ref<PartnerCall>> call{this, "call"};
    Property<Ref<HYAudioProvider>> audioProviderSettings{this, "audioProviderSettings"}; // what the partner hears
    Property<Ref<HYVideoProvider>> videoProvider{this, "videoProvider"};                 // and sees

    HYSourceCategory category() const override { return HYSourceCategory::VelaDials; }
    HYVideoSourceType type() const override { return HYVideoSourceType::Live; }
    MediaTime expectedFrameRate() const override { return {1, 30}; } // their page asks the camera for it
    QString summaryLine() const override;
    QString audioDescription() const override { return "webRTC source " + description(); }
    // A call wants the least delay.
    bool shouldUseFrameScheduler() const override { return false; }
    bool worksUnseen() const override { return false; }
    QVariantMap getPerformanceData() const override;

    void setupAsNewSource() override;
    Result<void> setupWithProperties(const QVariantMap& properties) override;
    QVariantMap dictionaryRepresentation() const override;
    void addSourceSpecificAPIData(QVariantMap& attributes) const override;
    QStringList availableActions() const override { return {"reconnect"}; }
    Result<void> performAction(const QString& action) override;

    QList<HYSourceUse> uses(const Ref<HYSource>& source) const override;
    void videoProviderProvidesVideoFrame(HYVideoProvider& provider, const FrameSupplier& supplier) override;

protected:
    void setup() override;
    void didActivate() override;
    void showPicture(const PixelBufferRef& picture); // null: the guest is not there

private:
    QString admitID(QString typed) { return CallProtocol::callIDIn(typed); }
    void begin();
    template <class Provider> void keepUndoOf(Property<Ref<Provider>> HYWebRTCSource::*which);

    std::vector<Token> observations_;
};

} // namespace vela
