#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/streaming/platforms/facebook/HYFacebookStreamingService.h"
#include "app/window/outputlist/OutputStatusViewController.h"
#include "platform/ui/Views.h"

namespace vela {

namespace {

QString remainingTimeText(qint64 seconds) {
    if (seconds < 0) return QStringLiteral("-");
    return QString::asprintf("%lld:%02lld:%02lld", seconds / 3600, seconds / 60 % 60, seconds % 60);
}

// Facebook's rows in the status of a stream.
class FacebookStatusViewController : public ViewController {
public:
    explicit FacebookStatusViewController(const Ref<HYFacebookStreamingService>& service) : service_(service) {}

private:
    QWidget* loadView() override {
        Form form(this, Form::Style::Embedded);
        form.bindTo(service_).value("Viewers:", "viewCount");
        auto* remainingTime = new Label;
        remainingTime->setObjectName("remainingTime");
        form.row("Time left:", remainingTime).follow("streamTimeLeft", [remainingTime](const QVariant& seconds) {
            remainingTime->setText(remainingTimeText(seconds.toLongLong()));
        });
        return form.view();
    }

    const Ref<HYFacebookStreamingService> service_;
};

const bool added = addView<HYFacebookStreamingService, FacebookStatusViewController>(StatusRole);

} // namespace

} // namespace vela
