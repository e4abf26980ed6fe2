#include "app/base/uikit/controls/fields/HYObfuscatingTextField.h"
#include "app/base/uikit/controls/images/NumberedImages.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/streaming/services/HYCustomStreamingService.h"
#include "platform/ui/Desktop.h"
#include "platform/ui/Images.h"
#include "platform/ui/Views.h"

#include <QAction>

namespace vela {

namespace {

class HYCustomStreamingServiceViewController : public ViewController {
public:
    explicit HYCustomStreamingServiceViewController(const Ref<HYCustomStreamingService>& service)
        : server_(service->streamRTMPSettings) {
        addAction("showBroadcastServer:", [this](auto&) { openURL(QUrl(server_->broadcastServerUrlString)); });
    }

private:
    QWidget* loadView() override {
        Form form(this, Form::Style::Embedded);
        form.bindTo(server_);
        form.text("Server:", "ingestServerUrlString", "rtmp://example.com/live");
        form.row("Stream key:", new HYObfuscatingTextField, "streamKey");
        form.text("User name:", "username", "Optional");
        addPassword(form);
        FormRow& watch = form.text("Public URL:", "broadcastServerUrlString", "Where viewers watch");
        QWidget* open = watch.addButton("Open", "showBroadcastServer:").control();
        watch.follow("broadcastServerUrlString",
                     [open](const QVariant& url) { open->setEnabled(!QUrl(url.toString()).host().isEmpty()); });
        return form.view();
    }

    void addPassword(Form& form) {
        FormRow& row = form.text("Password:", "password", "Optional");
        auto* field = row.control<QLineEdit>();
        QAction* eye = field->addAction(QIcon(), QLineEdit::TrailingPosition);
        QObject::connect(eye, &QAction::triggered,
                         [server = server_] { server->showPassword = !server->showPassword(); });
        row.follow("showPassword", [field, eye](const QVariant& value) {
            const bool isPlain = value.toBool();
            field->setEchoMode(isPlain ? QLineEdit::Normal : QLineEdit::Password);
            eye->setIcon(imageNamed(isPlain ? "eye" : "eye.slash", {}, iconColor()));
            eye->setToolTip(isPlain ? "Hide the password" : "Show the password");
        });
    }

    const Ref<HYStreamRTMPSettings> server_;
};

const bool added = addView<HYCustomStreamingService, HYCustomStreamingServiceViewController>();

} // namespace

} // namespace vela
