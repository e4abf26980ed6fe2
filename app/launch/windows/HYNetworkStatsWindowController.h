#pragma once

#include "app/base/shell/network/HYNetworkMonitor.h"
#include "platform/ui/WindowController.h"

class QLabel;
class QVBoxLayout;

namespace vela {

// Lists the network interfaces with their traffic of the last minute. Measures only while it is open.
class HYNetworkStatsWindowController : public WindowController {
public:
    static HYNetworkStatsWindowController& shared();
    void showWindow() override;

    // The one to the world first, the others by name.
    static QList<Ref<HYNetworkEndpoint>> sorted(QList<Ref<HYNetworkEndpoint>> endpoints);

protected:
    QWidget* loadWindow() override;
    void windowWillClose() override;

private:
    void updateRows();
    QPointer<QVBoxLayout> rows_;
    QList<Ref<HYNetworkEndpoint>> shown_;
    Token endpointsToken_;
};

// One interface: its names and addresses, and beside them a graph for each direction.
class NetworkEndpointRowView : public QWidget {
public:
    explicit NetworkEndpointRowView(const Ref<HYNetworkEndpoint>& endpoint);
    // An interface may get further addresses, or become the one to the world.
    void updateNames();

private:
    QWidget* makeNames();
    const Ref<HYNetworkEndpoint> endpoint_;
    QLabel *name_ = nullptr, *addresses_ = nullptr;
    std::vector<Token> tokens_;
};

} // namespace vela
