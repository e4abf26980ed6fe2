#pragma once

#include "platform/threads/Queue.h"
#include "platform/vendors/xkeys/XkeysDevice.h"

#include <map>

namespace vela {

class HidrawPanel;

// Tells of panels that are plugged in and out. Main thread, and so are its handlers.
class XkeysServer {
public:
    using Handler = std::function<void(const std::shared_ptr<XkeysDevice>&)>;
    static XkeysServer& shared();

    Handler onDeviceAttach, onDeviceDetach;
    // The names of all that are plugged in, but which the user has no permission to use.
    std::function<void(const QStringList&)> onRefusalsChange;
    // Tests clear it before `open`, and call the handlers themselves.
    bool findsRealPanels = true;

    // Looks for panels. Those that are there already come too, on a later turn.
    void open();
    // Waits until the panels have been sent what was meant for them.
    void close();

private:
    struct Node;
    struct Opened {
        std::shared_ptr<HidrawPanel> panel;
        std::shared_ptr<XkeysDevice> device; // once it has answered
    };

    XkeysServer() = default;
    static QList<Node> findNodes();
    void update(const QList<Node>& nodes);
    int openNode(const Node& node); // answers an error number
    void receive(const Node& node, const QByteArray& report);
    void lose(const QString& path);
    QString freeIdentifier(const QString& wanted) const;

    Timer search_;
    std::map<QString, Opened> opened_; // by path
    QStringList refused_;              // by name
};

} // namespace vela
