#include "app/remote/control/views/HYRemoteDeviceSetupViewController.h"

#include "app/base/shell/help/HYHelpButton.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/core/show/Show.h"
#include "app/remote/control/panels/HYRemoteDeviceSetupManager.h"
#include "app/remote/control/panels/HYXkeysDeviceManager.h"
#include "app/remote/control/surfaces/HYRemoteSurfaceManager.h"
#include "platform/object/NotificationCenter.h"
#include "platform/ui/Button.h"
#include "platform/ui/Views.h"

#include <QVBoxLayout>

namespace vela {

namespace {

using Self = HYRemoteDeviceSetupViewController;

constexpr int Width = 380;

void addSetup(Form& form, const Ref<HYRemoteDeviceSetup>& setup, QList<Choice> surfaces) {
    const Ref<HYRemoteSurface> chosen = setup->remoteSurface;
    if (chosen && std::ranges::find(surfaces, toVariant(chosen), &Choice::value) == surfaces.end())
        surfaces.append({"Missing", toVariant(chosen)});
    form.bindTo(setup);
    auto* state = new Label;
    form.row("Device:", new Label(setup->remoteDeviceName, Font::Name));
    auto* take = new Button("Use Here");
    QObject::connect(take, &QAbstractButton::clicked, take, [weak = Weak<HYRemoteDeviceSetup>(setup)] {
        if (const auto setup = weak.lock()) setup->takePanel();
    });
    form.row("Status:", state).add(take).follow("status", [state, take](const QVariant& status) {
        state->setText(status.toString());
        setTone(state, status == "Connected" ? Tone::Primary : Tone::Secondary);
        take->setVisible(status.toString().startsWith("Used by"));
    });
    form.choiceOf("Surface:", "remoteSurface", surfaces);
    form.line();
}

const bool added = addView<Show, Self>("remoteDeviceSetup");

} // namespace

QWidget* Self::loadView() {
    auto* view = new QWidget;
    view->setFixedWidth(Width);
    auto* column = new QVBoxLayout(view);
    column->setContentsMargins(0, 0, 0, 0);
    return view;
}

void Self::viewDidLoad() {
    const auto document = document_.lock();
    if (!document) return;
    const auto update = [this](auto&) { updateList(); };
    tokens_.push_back(document->attachment<HYRemoteDeviceSetupManager>()->observe(this, "remoteDeviceSetups", update));
    tokens_.push_back(HYXkeysDeviceManager::shared().observe(this, "refusedPanels", update));
    for (const QString& name :
         {HYDocumentDidAddRemoteSurface, HYDocumentDidModifyRemoteSurface, HYDocumentDidRemoveRemoteSurface})
        tokens_.push_back(NotificationCenter::shared().observe(this, name, document.get(), update));
    updateList();
}

void Self::updateList() {
    const auto document = document_.lock();
    if (!document) return;
    if (list_) {
        view()->layout()->removeWidget(list_);
        list_->hide();
        deleteWidget(list_);
    }
    list_ = makeList(*document);
    view()->layout()->addWidget(list_);
    list_->lower(); // the popover has a button of its own over it
    setPreferredContentSize({Width, list_->heightForWidth(Width)});
}

QWidget* Self::makeList(const Show& document) {
    QList<Choice> surfaces{{"None", {}}};
    for (const auto& surface : document.attachment<HYRemoteSurfaceManager>()->remoteSurfaces())
        surfaces.append({surface->name().isEmpty() ? surface->identifier : surface->name(), toVariant(surface)});
    const auto setups = document.attachment<HYRemoteDeviceSetupManager>()->remoteDeviceSetups();

    Form form(this);
    form.section("Remote Device Setups");
    for (const auto& setup : setups) addSetup(form, setup, surfaces);
    const QStringList refused = HYXkeysDeviceManager::shared().refusedPanels;
    for (const QString& panel : refused)
        form.row("Device:", new Label(panel, Font::Name))
            .setError("You have no permission to use it. The help below tells how to get it.");
    if (setups.isEmpty() && refused.isEmpty())
        form.wide(wrappingLabel("Plug in an X-keys panel and it appears here.", Font::Text));
    form.wide(wrappingLabel("A panel presses the buttons of a surface, which you lay out in the web remote. It works "
                            "while remote control is on."));
    form.help(HYHelpButton::createWithHelpTopic("HYHTRemoteDeviceSetup"));
    return form.view();
}

} // namespace vela
