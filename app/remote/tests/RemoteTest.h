// A show, the server on a free port, and a client of both.
#pragma once

#include "app/core/document/tests/DocumentTest.h"
#include "app/core/show/RemoteAddresses.h"
#include "app/core/undo/HYUndoManager.h"
#include "app/remote/HYHTTPContextProvider.h"
#include "app/remote/HYHTTPSecurityProvider.h"
#include "app/remote/HYHTTPServer.h"
#include "platform/data/Json.h"
#include "platform/net/HttpClient.h"
#include "platform/net/WebSocket.h"

namespace vela::testing {

// What lies at a path like "data/0/id".
inline QVariant at(QVariant value, const QString& path) {
    for (const QString& key : path.split('/'))
        value =
            value.typeId() == QMetaType::QVariantList ? value.toList().value(key.toInt()) : value.toMap().value(key);
    return value;
}

inline std::string jsonText(const QVariant& value) {
    return writeJson(QVariantList{value}).valueOr("[absent]").mid(1).chopped(1).toStdString();
}

struct Reply : HttpAnswer {
    QVariant operator[](const QString& path) const { return at(readJson(body).valueOr({}), path); }
    std::string attribute(const QString& path) const { return jsonText((*this)["data/attributes/" + path]); }
    QString self() const { return (*this)["data/links/self"].toString(); }
};

struct RemoteTest : DocumentTest {
    Ref<HYHTTPServer> server;
    Ref<HYDocument> show;
    QString D; // its path

    void SetUp() override {
        DocumentTest::SetUp();
        server = make<HYHTTPServer>(make<HYHTTPContextProvider>(), 0);
        server->setEnabled(false); // else it would get a password
        server->setEnabled(true);
        show = blank();
        show->showController->showSettings->width = 320;
        show->showController->showSettings->height = 180;
        endTurn();
        show->undoManager()->removeAllActions();
        D = apiEndpointForDocument(show->identifier());
    }
    void TearDown() override {
        server->setEnabled(false);
        HYHTTPSecurityProvider::shared().password = QString();
        DocumentTest::TearDown();
    }

    static Reply ask(const QByteArray& method, const QString& path, const QString& body = {},
                     const HttpHeaders& headers = {}) {
        std::optional<Reply> reply;
        sendRequest({QUrl(httpUrlForEndpoint(path)), method, headers, body.toUtf8()}, Queue::main(),
                    [&](const Result<HttpAnswer>& answer) { reply = Reply{answer.valueOr({})}; });
        if (!spinUntil([&] { return reply.has_value(); }, 120000)) qFatal("The server does not answer.");
        return *reply;
    }
    static Reply get(const QString& path) { return ask("GET", path); }
    // Of a built-in kind.
    QString postLayer(const QString& kind) const {
        return ask("POST", D + "/layers", R"({"layerType": "com.nemba.marbeck.layer.)" + kind + "\"}").self();
    }
    static bool eventually(const std::function<bool()>& condition) { return spinUntil(condition, 60000); }
    static bool comesToBe(const QString& path, const QString& state) {
        return eventually([&] { return get(path)["data/attributes/live-state"] == state; });
    }
    std::string undoName() const { return show->undoManager()->undoActionName().toStdString(); }
};

// Keeps the change events.
struct Listener {
    const std::shared_ptr<QVariantList> events = std::make_shared<QVariantList>();
    WebSocket socket;
    bool isOpen = false;

    explicit Listener(const HttpHeaders& headers = {}) {
        const auto opened = std::make_shared<std::optional<bool>>();
        socket =
            connectWebSocket({QUrl(httpUrlForEndpoint("/api/v1/socket").replace("http", "ws")), headers}, Queue::main(),
                             {[opened] { *opened = true; },
                              [all = events](const QByteArray& text, bool) { all->append(*readJson(text)); },
                              [opened](const Error&) { *opened = false; }});
        isOpen = RemoteTest::eventually([&] { return opened->has_value(); }) && **opened;
    }
    ~Listener() { socket.close(); }

    QVariantList about(const QString& self) const {
        QVariantList found = *events;
        found.removeIf([&](const QVariant& event) { return at(event, "data/links/self") != self; });
        return found;
    }
    // Until the latest event about that resource has the value.
    bool hears(const QString& self, const QString& path, const QVariant& value) const {
        return RemoteTest::eventually([&] { return !about(self).isEmpty() && at(about(self).last(), path) == value; });
    }
};

} // namespace vela::testing
