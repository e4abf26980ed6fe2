#include "RemoteTest.h"
#include "app/core/outputs/HYOutputDestinationManager.h"

#include <QThread>

using namespace vela;
using namespace vela::testing;

namespace {

struct MCP : RemoteTest {
    QByteArray session;

    void SetUp() override {
        RemoteTest::SetUp();
        session = send(R"({"id": 1, "method": "initialize"})").headers.value("Mcp-Session-Id");
        ASSERT_EQ(session.size(), 36);
    }
    Reply send(const QString& message) const {
        return ask("POST", "/mcp", message,
                   session.isEmpty() ? HttpHeaders() : HttpHeaders{{"Mcp-Session-Id", session}});
    }
    static QString callOf(const QString& tool, const QVariantMap& arguments) {
        const QVariantMap params{{"name", tool}, {"arguments", arguments}};
        return *writeJson(QVariantMap{{"id", 1}, {"method", "tools/call"}, {"params", params}});
    }
    // The payload, or the text of a tool's error.
    QVariant call(const QString& tool, QVariantMap arguments = {}) const {
        if (!arguments.contains("documentID")) arguments["documentID"] = show->identifier();
        const Reply reply = send(callOf(tool, arguments));
        const QVariant text = reply["result/content/0/text"];
        return reply["result/isError"].toBool() ? text : readJson(text.toByteArray()).valueOr({});
    }
    Reply read(const QString& uri) const {
        return send(R"({"id": 1, "method": "resources/read", "params": {"uri": ")" + uri + "\"}}");
    }
};

} // namespace

TEST_F(MCP, AnswersEachKindOfMessage) {
    const auto error = [](int code, const char* id, const char* text) {
        return QStringLiteral(R"({"error":{"code":%1,"message":"%2"},"id":%3,"jsonrpc":"2.0"})")
            .arg(code)
            .arg(text, id);
    };
    const struct {
        QString message, answer;
        bool echoesSession = true;
    } cases[] = {
        {"", error(-32700, "null", "Parse error"), false},
        {QString(100000, '['), error(-32700, "null", "Parse error"), false},
        {"7", error(-32600, "null", "Invalid Request"), false},
        {R"([{"id": 1, "method": "ping"}])", error(-32600, "null", "Invalid Request"), false},
        {R"({"id": 2, "method": 5})", error(-32600, "2", "Invalid Request")},
        {R"({"id": "a", "method": "ping"})", R"({"id":"a","jsonrpc":"2.0","result":{}})"},
        {R"({"method": "ping"})", R"({"jsonrpc":"2.0","result":{}})"},
        {R"({"method": "notifications/initialized"})", ""},
        {R"({"method": "dance"})", ""},
        {R"({"id": null, "method": "dance"})", error(-32601, "null", "Method not found: dance")},
        {R"({"id": 3, "method": "tools/call"})", error(-32602, "3", "Missing tool name")},
        {callOf("List_Documents", {}), error(-32602, "1", "Unknown tool: List_Documents")},
        {R"({"id": 4, "method": "resources/read"})", error(-32602, "4", "Missing 'uri' parameter")},
    };
    for (const auto& [message, answer, echoesSession] : cases) {
        const Reply reply = send(message);
        EXPECT_EQ(reply.body.toStdString(), answer.toStdString());
        EXPECT_EQ(reply.status, answer.isEmpty() ? 202 : 200) << qPrintable(message);
        EXPECT_EQ(reply.headers.value("Mcp-Session-Id"), echoesSession ? session : QByteArray()) << qPrintable(message);
    }
    EXPECT_EQ(get("/mcp").status, 405);
    EXPECT_EQ(ask("DELETE", "/mcp", {}, {{"Mcp-Session-Id", session}}).status, 204);
    const Reply stranger = send(R"({"id": 7, "method": "ping"})");
    EXPECT_EQ(stranger.body, error(-32000, "7", "Missing or unknown Mcp-Session-Id"));
    EXPECT_EQ(stranger.status, 404);
    EXPECT_EQ(send(R"({"method": "ping"})").status, 202);
}

TEST_F(MCP, ARefusalTellsWhyAndChangesNothing) {
    const auto layer = addLayer(*show, "singlevideo");
    const QString L = layer->identifier, S = addPicture(show, "Still", {8, 8}, Qt::red)->identifier();
    const struct {
        QString tool;
        QVariantMap arguments;
        std::string text;
    } cases[] = {
        {"list_layers", {{"documentID", 42}}, "Missing documentID"},
        {"delete_layer", {}, "Missing documentID or layerID"},
        {"set_layer_live", {}, "Missing documentID, layerID, or state"},
        {"list_sources", {{"documentID", "x"}}, "Document not found: x"},
        {"list_layer_variants", {{"layerID", "x"}}, "Document or layer not found"},
        {"set_document_live", {{"state", "on"}}, "Unknown state 'on'. Use 'live', 'off', or 'toggle'."},
        {"set_layer_live", {{"layerID", L}, {"state", "LIVE"}}, "Unknown state 'LIVE'."},
        {"set_layer_live", {{"layerID", L}, {"state", "live"}, {"variantID", ""}}, "Variant not found: "},
        {"create_layer", {{"layerType", "x"}}, "Unknown layer type: x"},
        {"recall_layer_set", {{"layerSetID", "x"}}, "Layer set not found: x"},
        {"trigger_layer_signal",
         {{"layerID", L}, {"signalKey", "x"}},
         "Signal 'x' is not a signal input of this variant."},
        {"trigger_source_signal", {{"sourceID", S}, {"signalKey", "x"}}, "This source type does not expose signals."},
        {"perform_source_action", {{"sourceID", S}, {"actionName", "x"}}, "Action 'x' is not available. Available: "},
        {"perform_layer_input_media_control",
         {{"layerID", L}, {"sourceInputKey", "x"}, {"command", "play"}},
         "No source is connected to input 'x' on this variant."},
        {"get_layer_type", {{"layerTypeID", ""}}, "Unknown layer type: "},
    };
    for (const auto& [tool, arguments, text] : cases) EXPECT_EQ(call(tool, arguments).toString().toStdString(), text);
    EXPECT_FALSE(layer->requestedSetting());
    EXPECT_EQ(show->showController->showState(), HYLiveState::Off);
}

TEST_F(MCP, SwitchesAndCyclesVariants) {
    const auto layer = addLayer(*show, "singlevideo");
    layer->addSetting();
    layer->addSetting();
    const auto variants = layer->settings();
    layer->settingsController->setSelectionIndex(1);
    const struct {
        QString word;
        int named, live;
    } steps[] = {{"next", -1, 2},  {"next", -1, 0}, {"previous", -1, 2}, {"first", -1, 0},  {"last", -1, 2},
                 {"toggle", 0, 0}, {"live", -1, 2}, {"toggle", 2, -1},   {"toggle", -1, 2}, {"off", 1, -1}};
    for (const auto& [word, named, live] : steps) {
        const bool isState = word == "toggle" || word == "live" || word == "off";
        const QVariant variantID = named < 0 ? QVariant(7) : variants[named]->identifier();
        const QVariant answer =
            call(isState ? "set_layer_live" : "cycle_layer_variants",
                 {{"layerID", layer->identifier()}, {"state", word}, {"direction", word}, {"variantID", variantID}});
        EXPECT_EQ(at(answer, "ok"), true) << jsonText(answer);
        ASSERT_TRUE(eventually([&, live = live] { return variants.indexOf(layer->liveSetting()) == live; }))
            << jsonText(answer);
    }

    layer->settingsController->setContent({});
    EXPECT_EQ(call("set_layer_live", {{"layerID", layer->identifier()}, {"state", "live"}}),
              "Variant not found on layer '" + layer->identifier() + "'.");
}

TEST_F(MCP, CreatesLayersAtTheirPlaceAndListsThemOnBothRoads) {
    for (const auto& [name, index] : {std::pair<QString, QVariant>("c", 9), {"a", -5}, {"d", 0.5}, {"b", 1}})
        EXPECT_EQ(at(call("create_layer",
                          {{"layerType", "com.nemba.marbeck.layer.lowerthirds"}, {"name", name}, {"index", index}}),
                     "message"),
                  "Layer '" + name + "' created.");
    const QVariant listed = call("list_layers");
    QString names;
    for (const QVariant& layer : at(listed, "layers").toList()) names += at(layer, "name").toString();
    EXPECT_EQ(names, "abcd");
    EXPECT_TRUE(isJsonNull(at(listed, "layers/0/liveVariantID")));

    const QString uri = "velacast://documents/" + show->identifier();
    EXPECT_EQ(jsonText(*readJson(read(uri + "/layers")["result/contents/0/text"].toByteArray())), jsonText(listed));
    for (const QString& wrong : {uri + '/', uri + "/layers/", uri + "0", QString("VELACAST://layertypes")})
        EXPECT_EQ(read(wrong)["error/code"], -32002) << qPrintable(wrong);

    call("delete_layer", {{"layerID", at(listed, "layers/1/id")}});
    EXPECT_EQ(show->layers->layers()[1]->name(), "c");
}

TEST_F(MCP, OffersAndStartsSoundThatWaitsForItsDevice) {
    const auto output = show->outputDestinationManager->addOutputDestination(
        *HYOutputDestinationTemplate::forClassName("HYAudioOutputDestination"));
    output->settings->updateWithApiRepresentation({{"device", "usb"}});
    const QVariantList listed = at(call("list_output_destinations"), "outputDestinations").toList();
    EXPECT_EQ(at(listed.value(listed.size() - 1), "isReadyToGoLive"), true);
    const QVariant answer =
        call("set_output_destination_live", {{"outputDestinationID", output->uuid()}, {"state", "live"}});
    EXPECT_EQ(at(answer, "ok"), true) << jsonText(answer);
    EXPECT_TRUE(output->isLive());
}

TEST_F(MCP, StoppingDoesNotWaitForCallsThatWaitForTheMainThread) {
    constexpr int count = 20;
    int ended = 0;
    const HttpRequest request{
        QUrl(httpUrlForEndpoint("/mcp")), "POST", {{"Mcp-Session-Id", session}}, callOf("list_documents", {}).toUtf8()};
    for (int i = 0; i < count; ++i) sendRequest(request, Queue::main(), [&](const auto&) { ++ended; });
    Queue::main().async([&] {
        QThread::msleep(100); // lets them arrive; the test holds also when they don't
        server->setEnabled(false);
    });
    EXPECT_TRUE(eventually([&] { return ended == count && !server->isRunning; }));
    server->setEnabled(true);
    EXPECT_EQ(at(call("list_documents"), "documents/0/id"), show->identifier());
}
