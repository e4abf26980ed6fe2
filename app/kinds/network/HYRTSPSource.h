#pragma once

#include "app/kinds/network/AddressedSource.h"

namespace vela {

// An IP camera, over RTSP. Only older shows have one: the picker offers none.
class HYRTSPSource : public AddressedSource {
public:
    using AddressedSource::AddressedSource;

    Property<QString> rtspURL{this, "rtspURL", {}, &HYRTSPSource::withoutLogin};
    static const Fields fields;

    QString summaryLine() const override;

protected:
    void setup() override;
    Reach reach() const override;
    Result<Attempt> attempt() const override;
    QStringList connectionKeys() const override { return {"rtspURL"}; }
    const Property<QString>& address() const override { return rtspURL; }

private:
    QString withoutLogin(QString url) { return withoutSecrets(url); }
};

} // namespace vela
