#include "platform/vendors/xkeys/XkeysServer.h"

#include "platform/threads/Log.h"
#include "platform/vendors/xkeys/HidrawPanel.h"

#include <QDir>
#include <cerrno>

namespace vela {

struct XkeysServer::Node {
    QString path, name;
    int productID = 0;
};

XkeysServer& XkeysServer::shared() {
    static auto& server = *new XkeysServer;
    return server;
}

QList<XkeysServer::Node> XkeysServer::findNodes() {
    constexpr int vendor = 0x05F3;
    QList<Node> nodes;
    const QDir folder("/sys/class/hidraw");
    for (const QString& name : folder.entryList({"hidraw*"}, QDir::Dirs)) {
        QFile file(folder.filePath(name + "/device/uevent"));
        if (!file.open(QIODevice::ReadOnly)) continue;
        QHash<QString, QString> values;
        for (const QString& line : QString::fromUtf8(file.readAll()).split('\n'))
            values.insert(line.section('=', 0, 0), line.section('=', 1));
        const auto number = [&](int part) { return values["HID_ID"].section(':', part, part).toInt(nullptr, 16); };
        // Of another model we can't tell keys from the time stamp, which would press buttons by itself.
        if (number(1) == vendor && productIDToDimensionsMap().contains(number(2)) &&
            values["HID_PHYS"].endsWith("/input0"))
            nodes.append({"/dev/" + name, values["HID_NAME"], number(2)});
    }
    return nodes;
}

void XkeysServer::open() {
    if (!findsRealPanels) return;
    const auto search = [this, hadSome = std::make_shared<bool>()] {
        const QList<Node> nodes = findNodes();
        if (std::exchange(*hadSome, !nodes.isEmpty()) || *hadSome)
            Queue::main().async([this, nodes] { update(nodes); });
    };
    search_ = Timer(Queue(QStringLiteral("XkeysServer")), Seconds(1), search, Seconds(0), Seconds(0.2));
}

void XkeysServer::close() {
    search_ = {};
    for (const auto& [path, each] : std::exchange(opened_, {})) each.panel->finishWriting();
}

void XkeysServer::update(const QList<Node>& nodes) {
    if (!search_.isActive()) return;
    QStringList refused;
    for (const Node& node : nodes) {
        if (opened_.contains(node.path) || openNode(node) != EACCES) continue; // other errors pass
        refused.append(node.name);
        if (!refused_.contains(node.name))
            velaLog(LogGeneral, 1,
                    QStringLiteral("No access to the panel \"%1\" at %2. Is 70-velacast-xkeys.rules installed?")
                        .arg(node.name, node.path));
    }
    if (std::exchange(refused_, refused) != refused && onRefusalsChange) onRefusalsChange(refused);
}

int XkeysServer::openNode(const Node& node) {
    const auto panel = std::make_shared<HidrawPanel>(node.path);
    if (const int error = panel->openingError()) return error;
    opened_[node.path] = {panel};
    panel->start([this, node](const QByteArray& report) { Queue::main().async([=, this] { receive(node, report); }); },
                 [this, path = node.path] { Queue::main().async([=, this] { lose(path); }); });
    return 0;
}

void XkeysServer::receive(const Node& node, const QByteArray& report) {
    const auto found = opened_.find(node.path);
    if (found == opened_.end()) return;
    if (const auto device = found->second.device) return device->receive(report);

    // The first report has the number that the owner gave this unit, and the keys that were down before we came.
    const QString identifier = freeIdentifier(QStringLiteral("%1-%2").arg(node.productID).arg(int(quint8(report[0]))));
    const auto write = [weak = std::weak_ptr(found->second.panel)](const QByteArray& output) {
        if (const auto panel = weak.lock()) panel->write(output);
    };
    const auto device = found->second.device =
        std::make_shared<XkeysDevice>(identifier, node.name, node.productID, write);
    device->receive(report);
    if (onDeviceAttach) onDeviceAttach(device);
}

void XkeysServer::lose(const QString& path) {
    const auto lost = opened_.extract(path);
    if (lost && lost.mapped().device && onDeviceDetach) onDeviceDetach(lost.mapped().device);
}

// Panels have no serial number: twins are told apart by the order in which they came.
QString XkeysServer::freeIdentifier(const QString& wanted) const {
    QString identifier = wanted;
    const auto hasIt = [&](const auto& each) {
        return each.second.device && each.second.device->identifier == identifier;
    };
    for (int twin = 2; std::ranges::any_of(opened_, hasIt); ++twin) identifier = wanted + '-' + QString::number(twin);
    return identifier;
}

} // namespace vela
