#include "app/window/mixer/HYPrefsAudioDevices.h"

#include "app/base/shell/help/HYHelpButton.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/core/audio/virtualdevices/HYVirtualAudioDeviceManager.h"
#include "platform/object/NotificationCenter.h"
#include "platform/ui/Alert.h"
#include "platform/ui/TextField.h"

#include <QVBoxLayout>

namespace vela {

namespace {

const bool added = addPreferencePane<HYPrefsAudioDevices>();

HYVirtualAudioDeviceManager& manager() {
    return HYVirtualAudioDeviceManager::shared();
}

struct DeviceRow : Object {
    explicit DeviceRow(const HYCaptureAudioDevice& device) : device(device) {}
    const HYCaptureAudioDevice device;
    Property<QString> name{this, "name", device.name};
};

const HYCaptureAudioDevice& deviceOf(const Ref<Object>& item) {
    return static_cast<const DeviceRow&>(*item).device;
}

void addDevice(const ActionSender&) {
    manager().addCaptureAudioDevice("Virtual Audio Device", [](const std::optional<Error>& error) {
        if (!error) return;
        Alert alert(error->localizedDescription(), {});
        alert.style = Alert::Critical;
        alert.show();
    });
}

// A field takes clicks only while it is edited; else they select its row.
void setEditing(TextField& field, bool isEditing) {
    field.setLooksLikeLabel(!isEditing);
    field.setAttribute(Qt::WA_TransparentForMouseEvents, !isEditing);
    if (!isEditing) return;
    field.setFocus();
    field.selectAll();
}

} // namespace

HYPrefsAudioDevices::HYPrefsAudioDevices()
    : SS_PreferencePaneProtocol("Virtual Audio Devices", "Manage the velaCast Virtual Audio Devices",
                                "PreferencesVirtualAudioDevices") {}

QWidget* HYPrefsAudioDevices::loadView() {
    addAction("addDeviceButtonAction:", addDevice);
    addAction("removeDeviceButtonAction:", [this](auto&) {
        if (const auto item = tableViewList_->selectedItems().value(0))
            manager().removeCaptureAudioDevice(deviceOf(item).uid);
    });

    auto* header = new HeaderStrip("Devices");
    Button* remove = header->addButton("Minus", "removeDeviceButtonAction:", "Remove the selected device");
    header->addButton("Plus", "addDeviceButtonAction:", "Add a device");
    remove->setEnabled(false);
    OutlineView* list = tableViewList_ = new OutlineView;
    list->setAllowsMultipleSelection(false);
    list->setFixedHeight(6 * heightOf(nullptr));
    list->setSource(this);
    QObject::connect(list, &OutlineView::selectionChanged, remove,
                     [=] { remove->setEnabled(!list->selectedRows().isEmpty()); });
    QObject::connect(list, &OutlineView::activated, list, [list](int row) {
        if (QWidget* view = list->viewAt(row)) setEditing(*view->findChild<TextField*>(), true);
    });
    auto* table = new QWidget;
    auto* column = new QVBoxLayout(table);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->addWidget(header);
    column->addWidget(list);

    Form form(this, Form::Style::Preferences);
    form.wide(table);
    form.wide(wrappingLabel("What other programs play into these devices can be a source of your shows. Double-click "
                            "a name to change it."))
        .add(HYHelpButton::createWithHelpTopic("HYHTVirtualAudioDevices"));
    fillList();
    devicesToken_ = NotificationCenter::shared().observe(
        this, HYVirtualAudioDeviceManagerCaptureDevicesDidChange, nullptr, [this](Notification&) { fillList(); },
        Queue::main());
    return form.view();
}

void HYPrefsAudioDevices::fillList() {
    devices_.clear();
    for (const HYCaptureAudioDevice& device : manager().getCaptureDeviceList()) devices_ += make<DeviceRow>(device);
    tableViewList_->reloadData();
}

QList<Ref<Object>> HYPrefsAudioDevices::childrenOf(const Ref<Object>& item) {
    return item ? QList<Ref<Object>>() : devices_;
}

QWidget* HYPrefsAudioDevices::viewFor(const Ref<Object>& item, OutlineView& outline) {
    const HYCaptureAudioDevice device = deviceOf(item);
    auto* field = new TextField;
    field->setText(device.name);
    field->setFocusPolicy(Qt::NoFocus);
    setEditing(*field, false);
    QObject::connect(field, &TextField::valueCommitted, field, [field, device] {
        const QString name = field->text().trimmed();
        field->setText(device.name); // until the driver has taken the new one
        setEditing(*field, false);
        if (!name.isEmpty() && name != device.name) manager().updateCaptureAudioDevice(device.uid, name, [](auto&) {});
    });
    field->onCommand = [field, device, list = &outline](TextField::Command command) {
        if (command == TextField::Command::Escape) field->setText(device.name);
        if (command != TextField::Command::Escape && command != TextField::Command::Return) return false;
        list->setFocus();
        setEditing(*field, false);
        return true;
    };
    auto* view = new QWidget;
    (new QVBoxLayout(view))->addWidget(field);
    view->layout()->setContentsMargins(4, 2, 4, 2);
    return view;
}

} // namespace vela
