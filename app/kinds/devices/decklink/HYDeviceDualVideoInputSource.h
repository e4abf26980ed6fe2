#pragma once

#include "app/kinds/devices/decklink/KeyFillPairing.h"
#include "app/kinds/devices/sources/HYDeviceVideoSource.h"

namespace vela {

// Makes one picture with alpha of two inputs: `videoDevice` gives the key, `secondVideoDevice` the fill. Only frames of
// exactly the same time are joined.
class HYDeviceDualVideoInputSource : public HYDeviceVideoSource {
public:
    using HYDeviceVideoSource::HYDeviceVideoSource;
    ~HYDeviceDualVideoInputSource() override;

    Property<QVariantMap> secondVideoDeviceChoice{
        this, "secondVideoDeviceChoice", {}, &HYDeviceDualVideoInputSource::findSecondVideoDevice};
    Property<Ref<HYDevice>> secondVideoDevice{this, "secondVideoDevice"}; // only read
    Property<bool> invertKeyMatte{this, "invertKeyMatte"};
    Property<bool> multipliesFill{this, "multipliesFill"}; // for a fill that is not multiplied by the key already
    enum class ServiceStatus { Waiting = 0, Synchronized = 1 };
    Property<ServiceStatus> targetStatus{this, "targetStatus"}; // only read; changes on the main thread
    Computed<QString> statusText{
        this, "statusText", {"targetStatus", "isMissing", "secondVideoDevice"}, [this] { return textOfStatus(); }};

    QString summaryLine() const override;
    QStringList keyPathsAffecting(const QString& key) const override;

    QList<DeviceUse> devices() const override;
    void setupAsNewSource() override;
    Result<void> setupWithProperties(const QVariantMap& properties) override;
    QVariantMap dictionaryRepresentation() const override;
    static void addSourceParameterDescriptions(QVariantList& descriptions);
    void addSourceSpecificAPIData(QVariantMap& attributes) const override;

    void updateTallyState(HYTallyState state, const Object* holder) override;
    void deviceDidOutputVideoSampleBuffer(HYDevice& device, const SampleBufferRef& buffer) override;
    void deviceDidReceiveMetadata(HYDevice& device, const QVariantMap& metadata) override;

protected:
    void setup() override;
    void followVideoDevice() override;
    bool lacksDevice() const override { return !isPresent(secondVideoDevice); }

private:
    using Inputs = std::array<Ref<HYDevice>, 2>; // key and fill; either may be null
    void findSecondVideoDevice() { secondVideoDevice = deviceOf(secondVideoDeviceChoice); }
    void leaveInputs();
    void joinInputs();
    void setStatus(ServiceStatus status);
    QString textOfStatus() const;

    std::mutex inputsMutex_; // taken after the one of activation, never on the way of frames
    Inputs inputs_;
    std::mutex pairingMutex_; // held until the pair is handed on, so that pairs keep their order
    KeyFillPairing pairing_;
    std::atomic<ServiceStatus> status_ = ServiceStatus::Waiting;
    std::vector<Token> observations_;
};

} // namespace vela
