#pragma once

#include "app/core/show/ShowAttachment.h"
#include "app/remote/control/panels/HYRemoteDeviceSetup.h"

namespace vela {

// A show's setups: one for each panel that is known, or that the show was stored with. They begin when the show does.
class HYRemoteDeviceSetupManager : public ShowAttachment {
public:
    using ShowAttachment::ShowAttachment;

    ListProperty<Ref<HYRemoteDeviceSetup>> remoteDeviceSetups{this, "remoteDeviceSetups"};

    void read(const QVariantMap& document) override;
    void activate() override;
    void write(QVariantMap& document, bool isTemplate) const override;
    QStringList usedKinds() const override;
    void cleanup() override;

private:
    void checkRemoteDevice(const Ref<HYRemoteDevice>& device);
    void restoreDeviceSetup(const QVariantMap& stored);
    Ref<HYRemoteDeviceSetup> setupForDevice(const QString& identifier) const;
    void add(const Ref<HYRemoteDeviceSetup>& setup);

    QVariantList stored_;
    bool isActive_ = false;
    std::vector<Token> tokens_;
};

// Posted with the manager as sender when a panel was plugged in.
inline const QString HYRemoteDeviceSetupManagerDidAddDevice = QStringLiteral("HYRemoteDeviceSetupManagerDidAddDevice");

} // namespace vela
