#include "controls/kit/Form.h"
#include "network/HYRTSPSource.h"
#include "ui/Views.h"
#include "views/NetworkSourceSettings.h"

namespace vela {

class HYRTSPSourceSettingsViewController : public NetworkSourceSettings {
    void addRows(Form& form) override { form.text("URL:", "rtspURL", "rtsp://user:password@host/path"); }
    QString helpTopic() const override { return QStringLiteral("HYHTSourcesRTSP"); }
};

static const bool added = addView<HYRTSPSource, HYRTSPSourceSettingsViewController>();

} // namespace vela
