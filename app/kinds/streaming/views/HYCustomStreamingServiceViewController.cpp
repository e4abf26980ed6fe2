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
        FormRow& server = form.text("Server:", "ingestServerUrlString", "rtmp://example.com/live");
        addSecret(server, [settings = server_.get()] { return settings->hasSecretInServer(); });
        addSecret(form.text("Stream key:", "streamKey"));
        form.text("User name:", "username", "Optional");
        addSecret(form.text("Password:", "password", "Optional"));
        FormRow& watch = form.text("Public URL:", "broadcastServerUrlString", "Where viewers watch");
        QWidget* open = watch.addButton("Open", "showBroadcastServer:").control();
        watch.follow("broadcastServerUrlString",
                     [open](const QVariant& url) { open->setEnabled(!QUrl(url.toString()).host().isEmpty()); });
        return form.view();
    }

    // The settings come back by themselves when a stream has ended, maybe on a screen that is on air.
    void viewDidDisappear() override { server_->showPassword = false; }

    // Hides the row's text, while it is secret, until the eye in it is clicked, which shows all secrets.
    void addSecret(
        FormRow& row, std::function<bool()> isSecret = [] { return true; }) {
        auto* field = row.control<QLineEdit>();
        QAction* eye = field->addAction(QIcon(), QLineEdit::TrailingPosition);
        QObject::connect(eye, &QAction::triggered,
                         [server = server_] { server->showPassword = !server->showPassword(); });
        const auto update = [field, eye, isSecret, settings = server_.get()](const QVariant&) {
            const bool isPlain = settings->showPassword;
            eye->setVisible(isSecret());
            field->setEchoMode(isPlain || !isSecret() ? QLineEdit::Normal : QLineEdit::Password);
            eye->setIcon(imageNamed(isPlain ? "eye" : "eye.slash", {}, iconColor()));
            eye->setToolTip(isPlain ? "Hide key and password" : "Show key and password");
        };
        for (const char* key : {"showPassword", "ingestServerUrlString", "streamKey"}) row.follow(key, update);
    }

    const Ref<HYStreamRTMPSettings> server_;
};

const bool added = addView<HYCustomStreamingService, HYCustomStreamingServiceViewController>();

} // namespace

} // namespace vela
