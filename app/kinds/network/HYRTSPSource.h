#pragma once

#include "app/kinds/network/NetworkSource.h"

namespace vela {

// An IP camera, over RTSP. Only older shows have one: the picker offers none.
class HYRTSPSource : public NetworkSource {
public:
    using NetworkSource::NetworkSource;

    // A user name and password in it are taken out, and kept among the user's secrets.
    Property<QString> rtspURL{this, "rtspURL", {}, &HYRTSPSource::admitURL};
    static const Fields fields;

    QString summaryLine() const override;

protected:
    void setup() override;
    Result<Attempt> attempt() const override;
    QStringList connectionKeys() const override { return {"rtspURL"}; }

private:
    QString admitURL(QString url);
};

} // namespace vela
