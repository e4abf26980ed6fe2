// A show with the server, surfaces as the web remote stores them, and panels that are not there.
#pragma once

#include "app/remote/control/panels/HYRemoteDeviceSetupManager.h"
#include "app/remote/control/surfaces/HYRemoteSurfaceManager.h"
#include "app/remote/tests/RemoteTest.h"
#include "platform/vendors/xkeys/XkeysServer.h"

#include <set>

namespace vela::testing {

// Speaks the panels' reports. It is plugged in while it lives.
struct VirtualPanel {
    std::set<int> lit; // blue ones by their key's number; the red ones follow
    QByteArrayList others;
    const std::shared_ptr<XkeysDevice> device;

    VirtualPanel(const QString& identifier, int productID)
        : device(std::make_shared<XkeysDevice>(identifier, "Panel " + identifier, productID, [this](auto& report) {
              if (quint8(report[0]) != 181) return others.append(report);
              report[2] ? void(lit.insert(quint8(report[1]))) : void(lit.erase(quint8(report[1])));
          })) {
        XkeysServer::shared().onDeviceAttach(device);
    }
    ~VirtualPanel() { XkeysServer::shared().onDeviceDetach(device); }

    // All at once, with a time stamp behind them.
    void press(std::initializer_list<int> keys) const {
        const QByteArray released = QByteArray(2 + device->product.keyBytes, 0) + "\xff\xff\xff\xff";
        QByteArray pressed = released;
        for (const int key : keys) pressed[2 + key / 8] = char(pressed[2 + key / 8] | 1 << key % 8);
        device->receive(pressed);
        device->receive(released);
    }
    bool comesToShow(const std::set<int>& lights) const {
        return RemoteTest::eventually([&] { return lit == lights; });
    }
};

struct ControlTest : RemoteTest {
    static inline const QString Prefix = "/data-store/live.vela.remote-control.canvases.";
    QVariantList index;

    void SetUp() override {
        XkeysServer::shared().findsRealPanels = false;
        RemoteTest::SetUp();
    }

    static QVariantMap button(int x, int y, int width, const QString& target, const QString& action = "toggleLive") {
        return {{"x", x},      {"y", y},           {"width", width},  {"height", 1},
                {"text", "B"}, {"target", target}, {"action", action}};
    }
    // Null when it can't be read.
    Ref<HYRemoteSurface> storeSurface(const QString& identifier, QVariantMap changes = {}) {
        QVariantMap canvas{
            {"id", identifier}, {"gridWidth", 4}, {"gridHeight", 4}, {"createdAt", "2026-01-31T18:00:00.000Z"}};
        canvas.insert(changes);
        if (!index.contains(identifier)) index.append(identifier);
        ask("PUT", D + Prefix + "index", *writeJson(QVariantMap{{"canvases", index}}));
        ask("PUT", D + Prefix + identifier, *writeJson(QVariantMap{{"canvas", canvas}}));
        for (const auto& surface : show->attachment<HYRemoteSurfaceManager>()->remoteSurfaces())
            if (surface->identifier == identifier) return surface;
        return nullptr;
    }
    static Ref<HYRemoteDeviceSetup> setupOf(const Show& show, const QString& panel) {
        for (const auto& setup : show.attachment<HYRemoteDeviceSetupManager>()->remoteDeviceSetups())
            if (setup->remoteDeviceIdentifier == panel) return setup;
        return nullptr;
    }
};

} // namespace vela::testing
