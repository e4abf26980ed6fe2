#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/network/HYRTSPSource.h"
#include "app/kinds/network/views/NetworkSourceSettings.h"
#include "platform/ui/Views.h"

namespace vela {

class HYRTSPSourceSettingsViewController : public NetworkSourceSettings {
    void addRows(Form& form) override { form.text("URL:", "rtspURL", "rtsp://user:password@host/path"); }
    QString helpTopic() const override { return QStringLiteral("HYHTSourcesRTSP"); }
};

static const bool added = addView<HYRTSPSource, HYRTSPSourceSettingsViewController>();

} // namespace vela
