#include "app/remote/views/HYRemoteControlAccessViewController.h"

#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/core/document/HYDocument.h"
#include "app/remote/HYHTTPSecurityProvider.h"
#include "app/remote/HYHTTPServer.h"
#include "app/remote/RemoteControlAlerts.h"
#include "app/window/outputlist/OutputForm.h"
#include "libs/networking/NMOnlineDefaults.h"
#include "libs/qrcode/QRCode.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Button.h"
#include "platform/ui/Views.h"

#include <QGridLayout>

namespace vela {

namespace {

const bool added = addView<HYDocument, HYRemoteControlAccessViewController>("remoteControlAccess");

constexpr int codeSide = 180;

QLabel* addCodeView(QGridLayout& grid, int column, const QString& caption) {
    QLabel *code = wrappingLabel(), *title = new Label(caption, Font::Header);
    code->setFixedSize(codeSide, codeSide);
    code->setAlignment(Qt::AlignCenter);
    code->setAccessibleName(caption);
    grid.addWidget(title, 0, column, Qt::AlignHCenter);
    grid.addWidget(code, 1, column);
    return code;
}

// All modules get the same whole number of pixels.
void showCode(QLabel& view, const QUrl& url) {
    const auto code = qrCode(url.toString(QUrl::FullyEncoded), QRCorrection::Medium);
    if (!code) return;
    const QImage modules = PixelBuffer::image(code);
    const int scale = std::max(1, int(codeSide * view.devicePixelRatioF()) / modules.width());
    QPixmap picture = QPixmap::fromImage(modules.scaled(modules.size() * scale).copy());
    picture.setDevicePixelRatio(view.devicePixelRatioF());
    view.setPixmap(picture);
    view.setToolTip(url.toString());
}

} // namespace

HYRemoteControlAccessViewController::HYRemoteControlAccessViewController(const Ref<HYDocument>& document)
    : HYRemoteControlAccessViewController(document, refOf(&HYHTTPServer::shared())) {}

HYRemoteControlAccessViewController::HYRemoteControlAccessViewController(const Ref<HYDocument>& document,
                                                                         const Ref<HYHTTPServer>& server)
    : document_(document), server_(server) {
    addAction("openRemoteControlSurfaceInBrowser:",
              [this](const ActionSender&) { openRemoteControlSurfaceInBrowser(); });
}

QWidget* HYRemoteControlAccessViewController::loadView() {
    auto* codes = new QWidget;
    auto* grid = new QGridLayout(codes);
    grid->setContentsMargins({});
    grid->setHorizontalSpacing(2 * Form::margin);
    const QUrl app = NMOnlineDefaults::sharedOnlineDefaults().URLForKey("HYVelaCastRemoteAppURL");
    if (!app.isEmpty()) showCode(*addCodeView(*grid, 0, "Get the Remote App"), app);
    qrCodeRemoteControlImageView = addCodeView(*grid, 1, "Control This Show");
    grid->addWidget(new Button("Open in Browser", "openRemoteControlSurfaceInBrowser:"), 2, 1, Qt::AlignHCenter);
    otherAddresses_ = wrappingLabel();
    otherAddresses_->setTextInteractionFlags(Qt::TextSelectableByMouse);
    grid->addWidget(otherAddresses_, 3, 0, 1, 2);

    Form form(this);
    FormRow& row = form.bindTo(server_).wide(codes).errorFrom("trouble");
    const auto update = [weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->showRemoteControlCode();
    };
    for (const char* key : {"isRunning", "baseIP"}) row.follow(key, [update](const QVariant&) { update(); });
    // The place where it is kept may answer later.
    passwordToken_ = HYHTTPSecurityProvider::shared().observe(
        "password", New, [update](const Change&) { dispatch_async_to_main_if_needed(update); });
    form.help(helpButton("HYHTRemoteControls"));
    return form.view();
}

void HYRemoteControlAccessViewController::viewWillAppear() {
    showRemoteControlCode();
}

void HYRemoteControlAccessViewController::showRemoteControlCode() {
    const auto document = document_.lock();
    if (!document) return;
    qrCodeRemoteControlImageView->setText("Remote control is off.");
    qrCodeRemoteControlImageView->setToolTip({});
    const QUrl address = server_->baseURLForDocument(*document, true);
    showCode(*qrCodeRemoteControlImageView, HYHTTPServer::withPassword(address));
    qrCodeRemoteControlImageView->setToolTip(address.toString());
    const QStringList others = server_->otherAddresses();
    otherAddresses_->setVisible(!others.isEmpty());
    otherAddresses_->setText("For phones in another network of this computer: " + others.join(", "));
}

// The popover closes first, since a question may come.
void HYRemoteControlAccessViewController::openRemoteControlSurfaceInBrowser() {
    const auto document = document_.lock();
    if (!document) return;
    view()->window()->close();
    openRemoteControlForSender(document);
}

} // namespace vela
