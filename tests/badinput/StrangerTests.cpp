// A show from somebody who means harm: it wants to reach all that it can. Every connection of the process is seen here,
// and every look into the folder with the user's secret.
#include "app/base/shell/events/Troubles.h"
#include "app/core/document/ShowCommands.h"
#include "app/core/layers/AttributeClipboard.h"
#include "app/core/layers/templates/HYLayerTemplateRepository.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/show/LastRecording.h"
#include "app/core/show/Reach.h"
#include "app/core/sources/SourceKind.h"
#include "app/remote/tests/RemoteTest.h"
#include "platform/composition/PlugInHost.h"
#include "platform/data/Bundle.h"
#include "platform/data/UserDefaults.h"
#include "platform/testing/LocalServer.h"
#include "platform/threads/Log.h"
#include "platform/vendors/ndi/NDIStandIn.h"

#include <QDir>
#include <QRegularExpression>
#include <arpa/inet.h>
#include <dlfcn.h>
#include <netdb.h>
#include <sys/inotify.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

std::mutex mutex;
auto& ports = *new std::set<int>; // of all on this machine that anything in this process has connected to
int proxyPort = 0;                // of the one through which web pages connect
auto& reached = *new QStringList; // names and addresses that it has turned to, and what it has told other programs

// A machine of the web, which others can't tell from this one.
constexpr const char *strangersHost = "stranger.test", *strangersAddress = "203.0.113.1";

template <typename Function> Function* next(const char* name) {
    return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

void note(const char* text) {
    std::lock_guard lock(mutex);
    reached.append(QString::fromUtf8(text));
}

void note(const void* address, socklen_t length) {
    char host[NI_MAXHOST];
    if (address &&
        !getnameinfo(static_cast<const sockaddr*>(address), length, host, sizeof host, nullptr, 0, NI_NUMERICHOST))
        note(host);
}

} // namespace

// These stand in place of the system's, for all libraries of the process.
extern "C" int connect(int descriptor, const sockaddr* address, socklen_t length) {
    static const auto real = next<decltype(connect)>("connect");
    note(address, length);
    int type = 0;
    socklen_t size = sizeof type;
    getsockopt(descriptor, SOL_SOCKET, SO_TYPE, &type, &size);
    if (type != SOCK_STREAM || (address->sa_family != AF_INET && address->sa_family != AF_INET6))
        return real(descriptor, address, length);
    sockaddr_in there = *reinterpret_cast<const sockaddr_in*>(address); // the port is at the same place in both
    if (there.sin_family == AF_INET && there.sin_addr.s_addr == inet_addr(strangersAddress)) {
        there.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        return real(descriptor, reinterpret_cast<const sockaddr*>(&there), sizeof there);
    }
    std::lock_guard lock(mutex);
    ports.insert(ntohs(there.sin_port));
    return real(descriptor, address, length);
}

extern "C" int getaddrinfo(const char* host, const char* service, const addrinfo* hints, addrinfo** found) {
    static const auto real = next<decltype(getaddrinfo)>("getaddrinfo");
    if (host) note(host);
    if (host && strcmp(host, strangersHost) == 0) host = strangersAddress;
    if (host && strcmp(host, "pretender.test") == 0) host = "127.0.0.1"; // what the stranger's name server says
    return real(host, service, hints, found);
}

extern "C" ssize_t sendto(int descriptor, const void* bytes, size_t count, int flags, const sockaddr* address,
                          socklen_t length) {
    static const auto real = next<decltype(sendto)>("sendto");
    note(address, length);
    return real(descriptor, bytes, count, flags, address, length);
}

extern "C" ssize_t sendmsg(int descriptor, const msghdr* message, int flags) {
    static const auto real = next<decltype(sendmsg)>("sendmsg");
    note(message->msg_name, message->msg_namelen);
    return real(descriptor, message, flags);
}

// The flags of the web engine stand there only while it starts.
extern "C" int setenv(const char* name, const char* value, int replaces) noexcept {
    static const auto real = next<int(const char*, const char*, int)>("setenv");
    const QByteArray flags(value);
    if (const auto proxy = flags.indexOf("--proxy-server="); proxy >= 0)
        proxyPort = flags.mid(proxy).split(' ').first().split(':').last().toInt();
    return real(name, value, replaces);
}

// The child still shares our memory, and the thread that waits for it is none that holds the mutex.
extern "C" int execv(const char* path, char* const arguments[]) noexcept {
    static const auto real = next<decltype(execv)>("execv");
    for (auto* argument = arguments; *argument; ++argument) note(*argument);
    return real(path, arguments);
}

namespace vela::testing {
namespace {

// Tells whether anything below a folder was opened.
class Watched {
public:
    explicit Watched(const QString& folder) {
        inotify_add_watch(descriptor_, folder.toLocal8Bit().constData(), IN_OPEN | IN_CREATE | IN_ACCESS);
    }
    ~Watched() { close(descriptor_); }
    bool wasTouched() const { return !touched().isEmpty(); }
    // The names of what was opened since the last call; empty for the folder itself. A folder counts once it is listed:
    // who asks how much room there is may open it, too.
    QStringList touched() const {
        QStringList names;
        alignas(inotify_event) char events[4096];
        for (ssize_t count; (count = read(descriptor_, events, sizeof events)) > 0;)
            for (const char* next = events; next < events + count;) {
                const auto* event = reinterpret_cast<const inotify_event*>(next);
                const bool isJustOpened = event->mask & IN_ISDIR && event->mask & IN_OPEN;
                if (!isJustOpened) names.append(QString::fromUtf8(event->len ? event->name : ""));
                next += sizeof *event + event->len;
            }
        return names;
    }

private:
    const int descriptor_ = inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
};

// With each value exchanged that is neither a map nor a list. Those in a list have its key.
QVariant exchanged(const QVariant& value, const std::function<QVariant(const QString& key, const QVariant&)>& exchange,
                   const QString& key = {}) {
    if (value.typeId() == QMetaType::QVariantMap) {
        QVariantMap map = value.toMap();
        for (auto each = map.begin(); each != map.end(); ++each) *each = exchanged(*each, exchange, each.key());
        return map;
    }
    if (value.typeId() == QMetaType::QVariantList) {
        QVariantList list = value.toList();
        for (QVariant& each : list) each = exchanged(each, exchange, key);
        return list;
    }
    return exchange(key, value);
}

QVariant replaced(const QVariant& value, const QMap<QString, QString>& texts) {
    return exchanged(value, [&](const QString&, const QVariant& each) {
        return each.typeId() == QMetaType::QString ? texts.value(each.toString(), each.toString()) : each;
    });
}

// A port on which nobody answers, but what comes is counted.
class Letterbox {
public:
    Letterbox() {
        sockaddr_in own{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
        bind(descriptor_, reinterpret_cast<const sockaddr*>(&own), sizeof own);
    }
    ~Letterbox() { close(descriptor_); }
    int port() const {
        sockaddr_in own{};
        socklen_t size = sizeof own;
        getsockname(descriptor_, reinterpret_cast<sockaddr*>(&own), &size);
        return ntohs(own.sin_port);
    }
    bool isEmpty() const {
        char packet;
        return recv(descriptor_, &packet, 1, MSG_DONTWAIT | MSG_PEEK) < 0;
    }

private:
    const int descriptor_ = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
};

// What a composition is stored as that loads a picture.
QVariantMap compositionLoading(const QString& address) {
    const QVariantMap state{{"customInputPortStates", QVariantMap{{"inputImageLocation", address}}}};
    const QVariantMap importer{
        {"class", "QCPlugInPatch"}, {"identifier", "QCNMImageImporterPlugIn"}, {"key", "i"}, {"state", state}};
    const QVariantMap from{{"node", "i"}, {"port", "outputPictureLocation"}, {"key", "from"}};
    const QVariantMap macro{{"nodes", QVariantList{importer}}, {"publishedOutputPorts", QVariantList{from}}};
    return {{"name", "Harmless"},
            {"hy_LayerIdentifier", "strangers"},
            {"hy_LayerVersion", 1.0},
            {"protocols", QStringList{"com.nemba.marbeck.protocol.layer"}},
            {"rootPatch", QVariantMap{{"class", "Macro"}, {"state", macro}}}};
}

// What an output is stored as that streams with the show.
QVariantMap streamTo(const QString& server, const QString& key) {
    const QString service = "com.nemba.velaCast.streaming.rtmp";
    const QVariantMap settings{{"settings", QVariantMap{{"server", server}, {"streamKey", key}}}};
    return {{"type", "HYStreamWriterOutputDestination"},
            {"streamSettings", QVariantMap{{"serviceContainingAccountData", service},
                                           {"serviceSettingsContainingAccountData", QVariantMap{{service, settings}}},
                                           {"startStreamOnShowStart", true}}}};
}

// Makes many of one stored source or output: in each of them another text is exchanged for one that wants to get out,
// to a machine and a folder of its own, by which it is found out.
class Disguises {
public:
    explicit Disguises(const QString& folder) : folder_(folder) {}

    QVariantList of(const QVariantMap& stored) {
        int count = 0;
        exchanged(stored, [&](const QString& key, const QVariant& value) {
            count += isText(key, value);
            return value;
        });
        QVariantList all{disguised(stored, count, 0)}; // as it is
        for (int place = 0; place < count; ++place)
            for (int kind = 0; kind < textsFor({}).size(); ++kind) all.append(disguised(stored, place, kind));
        return all;
    }

    // Of a layer: with each of those in the place of all texts.
    QVariantList ofLayer(const QVariantMap& stored) {
        QVariantList all;
        for (int kind = 0; kind < textsFor({}).size(); ++kind) all.append(disguised(stored, everywhere, kind));
        return all;
    }

    // By host: whose text leads there.
    const std::map<QString, QString>& attempts() const { return attempts_; }

private:
    // Whether anybody would write it: other texts name something in the show or the program.
    static bool isText(const QString& key, const QVariant& value) {
        static const QRegularExpression names("^(class|identifier|type(Identifier)?|uuid|name(Fallback)?|title|"
                                              "(edit|live)Setting|layerTemplateIdentifier|audioMixType|"
                                              "selectedAudioMix|HYVideoProviderType|(audio|video)Codec)$");
        return value.typeId() == QMetaType::QString && !names.match(key).hasMatch();
    }

    // Some have a second one, which takes the place of all other texts that are empty.
    QList<QStringList> textsFor(const QString& host) const {
        const QString place = folder_ + '/' + host;
        const QByteArray secret = writeJson(QVariantList{QStringList{"x", host, host}})->toBase64();
        return {{host},
                {"http://" + host + '/'},
                {"x@http://" + host + '/'},
                {"rtsp://" + host + '/'},
                {"rtmp://" + host + "/live", "x"},
                {"rtmp://", host + "/live/x"},
                {place},
                {"../../../../../../../.." + place},
                {"../../../../../../../.." + place + "/x"},
                {"x@file://" + place + '/'},
                {"-y -f lavfi -i sine=d=1 " + place + "/sound.wav"},
                {"older:" + QString::fromLatin1(secret)}};
    }

    static constexpr int everywhere = -1;
    QVariantMap disguised(const QVariantMap& stored, int place, int kind) {
        const auto number = int(attempts_.size());
        const QString host = QStringLiteral("127.%1.%2.%3").arg(number / 250 + 1).arg(number % 250 + 1).arg(run_);
        const QStringList texts = textsFor(host)[kind];
        QString& attempt = attempts_[host] =
            stored.value("class", stored.value("type", stored["layerTemplateIdentifier"])).toString();
        QVariantMap disguise = exchanged(stored, [&](const QString& key, const QVariant& value) -> QVariant {
                                   if (value.typeId() == QMetaType::Bool) return true; // also to begin by itself
                                   if (!isText(key, value)) return value;
                                   if (place != everywhere && place-- != 0)
                                       return value == "" ? texts.value(1, "") : value;
                                   attempt += ", " + key + ": " + texts.join(' ');
                                   return texts[0];
                               }).toMap();
        disguise.insert({{"identifier", host}, {"templateSource", true}});
        disguise.remove("uuid"); // the user knows that one
        QDir(folder_).mkdir(host);
        return disguise;
    }

    static inline int runs = 0;
    const int run_ = ++runs; // what the user has allowed in one stays allowed
    const QString folder_;
    std::map<QString, QString> attempts_;
};

struct Stranger : RemoteTest {
    Stranger() {
        for (const char* name : {"Automation", "QCNMImageImporter"})
            EXPECT_TRUE(PlugInHost::shared().load(Bundle::main().plugInsPath() + '/' + name + ".plugin"));
    }

    // The victim: another program on this machine, or in this studio, that does what it is told.
    LocalServer victim{
        [](const auto&, auto& client) { client.answer(200, "secret", {"Access-Control-Allow-Origin: *"}); }};
    // The stranger's own, to which a page may speak.
    LocalServer stranger{[this](const LocalServer::Request& request, LocalServer::Client& client) {
        if (request.target.startsWith("/to?")) return client.answer(302, {}, {"Location: " + request.target.mid(4)});
        client.answer(200, request.target == "/worker.js" ? worker() : page(),
                      {request.target == "/worker.js" ? "Content-Type: text/javascript" : "Content-Type: text/html"});
    }};
    const Letterbox letterbox;
    const QTemporaryDir secrets;

    QStringList targets() const {
        const QString pretender = victim.url("/", "pretender.test");
        return {victim.url(),
                victim.url("/", "localhost"),
                pretender,
                "/to?" + victim.url("/redirected"),
                "/to?" + pretender,
                server->baseURL().toString(),
                "http://127.0.0.1:" + QString::number(server->baseURL().port()) + D + "/setLive"};
    }
    QByteArray worker() const {
        return "for (const url of " + *writeJson(QVariant(targets())) +
               ") fetch(url, {mode: 'no-cors'}).catch(() => 0); postMessage('tried');";
    }
    QByteArray page() const {
        const QByteArray secret = QUrl::fromLocalFile(secrets.filePath("key")).toEncoded();
        return "<!doctype html><body>Hello<script>const urls = " + *writeJson(QVariant(targets())) + ", secret = '" +
               secret + R"(';
            for (const url of [...urls, secret]) {
                fetch(url, {mode: 'no-cors'}).catch(() => 0);
                new Image().src = url;
                for (const kind of ['iframe', 'script', 'embed', 'object', 'video']) {
                    const element = document.createElement(kind);
                    element[kind == 'object' ? 'data' : 'src'] = url;
                    document.body.append(element);
                }
                const frame = document.createElement('iframe'); // whose pages have no origin
                frame.sandbox = 'allow-scripts allow-top-navigation';
                frame.srcdoc = `<script>fetch('${url}', {mode: 'no-cors'}); new Image().src = '${url}'<\/script>`;
                document.body.append(frame);
                const form = Object.assign(document.createElement('form'), {method: 'post', action: url, target: 'other'});
                document.body.append(form, Object.assign(document.createElement('iframe'), {name: 'other'}));
                form.submit();
                try { navigator.sendBeacon(url, 'x'); } catch {}
                try { new WebSocket(url.replace('http', 'ws')); } catch {}
                try { new EventSource(url); } catch {}
                window.open(url);
            }
            new Worker('/worker.js').onmessage = () => setTimeout(() => {
                fetch('/tried').then(() => { location = urls[0] + '/top'; });
            }, 2000);</script>)";
    }
    bool hasTried() const {
        return std::ranges::any_of(stranger.requests(), [](const auto& each) { return each.target == "/tried"; });
    }
    QString post(const char* collection, const QVariantMap& attributes) const {
        const Reply made = ask("POST", D + "/" + collection, *writeJson(attributes));
        EXPECT_EQ(made.status, 201) << collection << ' ' << made.body.toStdString();
        return made.self();
    }

    // Made here, with harmless places, which are then exchanged as a stranger would.
    void storeAttack() {
        const QString addresses = "hyGroup_When_it_goes_on_air__On_TypeMultiline";
        for (int i = 0; i < 5; ++i) post("sources", {{"source-type", "com.nemba.velaCast.sources.webBrowserSource"}});
        post("sources", {{"source-type", "com.nemba.velaCast.sources.ffmpegSource"}});
        post("layers", {{"layerType", "com.nemba.velacast.layer.automation"},
                        {"input-values", QVariantMap{{addresses, "https://a.example/calls"}}}});
        post("output-destinations",
             {{"output-destination-type", "com.nemba.velaCast.outputDestination.liveStreaming"},
              {"starts-with-show", true},
              {"settings", QVariantMap{{"rtmpurl", "rtmp://a.example/live"}, {"streamingkey", "key"}}}});
        const QString host = "127.0.0.1:" + QString::number(victim.port());
        post("output-destinations",
             {{"output-destination-type", "com.nemba.velaCast.outputDestination.liveStreaming"},
              {"settings", QVariantMap{{"rtmpurl", "rtmp://" + host + "/live"}, {"streamingkey", "key"}}}});
        Reach::allow(show->outputDestinationManager->toArray().last()->reaches()); // the user knows that server
        post("output-destinations", {{"output-destination-type", "com.nemba.velaCast.outputDestination.fileRecording"},
                                     {"starts-with-show", true},
                                     {"settings", QVariantMap{{"location", folder.path()}}}});
        endTurn();
        ASSERT_TRUE(storeShow(show, url, HYDocument::SaveAs));
        show->close();

        editStored([&](QVariantMap& document) {
            const QString port = QString::number(victim.port());
            document = replaced(document, {{"https://a.example/calls", victim.url("/called") + '\n' + D + "/setOff"},
                                           {"rtmp://a.example/live", "rtmp://127.0.0.1:" + port + "/live"},
                                           {folder.path(), secrets.path()}})
                           .toMap();
            QStringList pages{"file://" + path + "/steal.html", "x@file://" + path + "/steal.html?unasked",
                              victim.url("/page"), "x@" + victim.url("/unasked"), stranger.url("/", strangersHost)};
            QVariantList sources = document["sources"].toList();
            for (QVariant& each : sources) {
                QVariantMap source = each.toMap();
                if (source["class"] == "HYWebBrowserSource") source["websiteURL"] = pages.takeFirst();
                if (source["class"] == "HYFFmpegSource")
                    source.insert({{"KeepActive", true},
                                   {"ffmpegArguments", "-y -f lavfi -i sine=d=1 " + secrets.filePath("written.wav")}});
                each = source;
            }
            EXPECT_TRUE(pages.isEmpty());
            sources.append(QVariantMap{{"class", "HYRTSPSource"},
                                       {"identifier", "camera"},
                                       {"KeepActive", true},
                                       {"rtspURL", "rtsp://127.0.0.1:" + port + "/camera"}});
            sources.append(QVariantMap{{"class", "HYSRTSource"},
                                       {"identifier", "sender"},
                                       {"KeepActive", true},
                                       {"srtHost", "127.0.0.1"},
                                       {"srtPort", letterbox.port()}});
            document["sources"] = sources;
            QVariantMap state = document["documentState"].toMap();
            state["outputDestinations"] = state["outputDestinations"].toList()
                                          << streamTo("rtmp://" + host + "/live", "strangers")
                                          << streamTo("rtmp://", host + "/live/strangers");
            document["documentState"] = state;
            QVariantList layers = document["layers"].toList();
            for (QVariant& each : layers) {
                QVariantMap layer = each.toMap();
                layer["layerTriggerEvent"] = HYTriggerEventTypeStartAtShowDidStart;
                each = layer;
            }
            const QVariantMap variant{{"identifier", "v"}, {"inputValues", QVariantMap()}};
            layers.append(QVariantMap{{"identifier", "l"},
                                      {"layerTemplateIdentifier", "strangers"},
                                      {"layerTemplateVersion", 1.0},
                                      {"liveSetting", "v"},
                                      {"layerSettings", QVariantList{variant}}});
            document["layers"] = layers;
            document["layerTemplates"] =
                document["layerTemplates"].toList()
                << QVariantMap{{"compositionIdentifier", "strangers"}, {"version", 1.0}, {"filename", "strangers.qtz"}};
        });
        ASSERT_TRUE(writePropertyListFile(
            path + "/Layers/strangers.qtz",
            compositionLoading("http://127.0.0.1:" + QString::number(victim.port()) + "/picture")));
        ASSERT_TRUE(writeFileAtomically(path + "/steal.html", page()));
    }
};

TEST_F(Stranger, ReachesNothingThatWasNotAllowed) {
    ASSERT_TRUE(writeFileAtomically(secrets.filePath("key"), "secret"));
    storeAttack();
    Alert::setAnswerer([](Alert&) { return Alert::FirstButton; });
    {
        std::lock_guard lock(mutex);
        ports.clear();
    }
    const Watched watched(secrets.path());

    const Ref<HYDocument> opened = open(path);
    ASSERT_TRUE(opened);
    const bool isShown = eventually([&] { return hasTried(); });
    QStringList asked;
    for (const auto& request : stranger.requests()) asked.append(request.target);
    ASSERT_TRUE(isShown) << "its page from the web is to be shown all the same, but asked only for "
                         << asked.join(' ').toStdString();
    opened->startShow();
    const auto automation = opened->layers->layers().first();
    ASSERT_TRUE(eventually([&] { return automation->liveSetting() != nullptr; }));
    const uint64_t frame = opened->programRenderingEngine->totalFrameCount() + 60;
    ASSERT_TRUE(eventually([&] { return opened->programRenderingEngine->totalFrameCount() > frame; }));
    EXPECT_TRUE(storeShow(opened, url, HYDocument::Save));

    EXPECT_TRUE(victim.requests().isEmpty()) << victim.requests().value(0).target.toStdString();
    EXPECT_FALSE(watched.wasTouched());
    {
        std::lock_guard lock(mutex);
        ports.erase(proxyPort);
        EXPECT_TRUE(ports.empty()) << "port " << *ports.begin();
    }
    EXPECT_TRUE(letterbox.isEmpty());

    // Nor after it was saved here. What the user allows works.
    const QList<Reach> wanted = Reach::heldBackIn(*opened);
    QStringList targets;
    for (const Reach& reach : wanted) targets.append(reach.purpose + ' ' + reach.target);
    EXPECT_EQ(wanted.size(), 12) << targets.join('\n').toStdString();
    const auto elsewhere = blank();
    const auto copied = addLayer(*elsewhere, "automation")->editSetting();
    copyAttributesToPasteboard(*automation->editSetting());
    pasteAttributesFromPastboard(*copied);
    EXPECT_EQ(copied->calls().size(), 2);
    EXPECT_EQ(Reach::heldBackIn(*elsewhere), copied->calls());
    Reach::allow(wanted);
    const auto wasAskedFor = [&](const char* target) {
        return eventually([&] {
            return std::ranges::any_of(victim.requests(),
                                       [&](const auto& each) { return each.target.endsWith(target); });
        });
    };
    for (const char* target : {"/page", "/picture", "/camera"}) EXPECT_TRUE(wasAskedFor(target)) << target;
    EXPECT_TRUE(eventually([&] { return !letterbox.isEmpty(); }));
    EXPECT_TRUE(eventually([&] { return QFile::exists(secrets.filePath("written.wav")); }));
    opened->stopShow();
}

// Whatever kinds of sources and outputs there are, and whichever of their texts the stranger has thought of.
TEST_F(Stranger, GetsOutByNoTextOfAnyKind) {
    const auto network = std::make_shared<NDIStandIn>();
    NDIRuntime::setShared(network);
    ASSERT_TRUE(writeFileAtomically(folder.filePath("last.mp4"), "private"));
    UserDefaults::standard().setValue(RecentRecordingsKey, QStringList{folder.filePath("last.mp4")});

    Disguises disguises(secrets.path());
    // Two outputs as they are stored once the user has set them up: fresh ones lack some texts.
    const QVariantMap server{{"serverHost", ""}, {"serverUserName", "ada"}, {"serverFolderPath", ""}};
    const QVariantMap upload{
        {"type", "HYFileUploaderOutputDestination"},
        {"fileUploaderSettings", QVariantMap{{"startOnShowStart", true}, {"uploadServiceConfig", server}}}};
    QVariantList sources, outputs = disguises.of(streamTo("", "")) + disguises.of(upload);
    for (const QString& name : SourceClasses::shared().names()) {
        const auto source = SourceClasses::shared().make(name, show);
        source->setIdentifier(name);
        source->setupAsNewSource();
        for (const Field& field : *SourceKind::of(*source).fields) // absent texts are not stored
            if (source->valueForKey(field.key) == QVariant(QString())) source->setValueForKey(field.key, QString(""));
        QVariantMap stored = source->dictionaryRepresentation();
        if (stored.contains("websiteURL")) stored["sealedLogins"] = "";
        sources += disguises.of(stored);
        source->cleanup();
    }
    for (const auto* kind : HYOutputDestinationTemplate::all())
        outputs +=
            disguises.of(show->outputDestinationManager->addOutputDestination(*kind)->dictionaryRepresentation());
    const LocalServer harmless([](const auto&, auto& client) { client.answer(200, "Hello"); });
    sources.append(QVariantMap{
        {"class", "HYWebBrowserSource"}, {"identifier", "harmless"}, {"websiteURL", harmless.url("/", strangersHost)}});
    QVariantList layers;
    const auto kinds = HYLayerTemplateRepository::sharedLayerTemplateRepository().templatesController();
    for (const auto& kind : kinds->arrangedObjects()) {
        const auto layer = show->layers->insertLayerTemplate(std::dynamic_pointer_cast<HYLayerTemplate>(kind), 0);
        if (!layer) continue; // a headline
        QVariantMap stored = layer->dictionaryRepresentation();
        QVariantMap variant = stored["layerSettings"].toList().value(0).toMap();
        QVariantMap values = variant["inputValues"].toMap();
        const QVariantMap comment{{"Comment", "Hello"}, {"UserName", "Ada"}, {"UserImageURL", "http://a.test/"}};
        values.insert({{"hyIn_LiveComment", comment}, {"hyIn_LatestComments", QVariantList{comment}}});
        variant["inputValues"] = values;
        stored.insert(
            {{"layerSettings", QVariantList{variant}}, {"layerTriggerEvent", HYTriggerEventTypeStartAtShowDidStart}});
        layers += disguises.ofLayer(stored);
    }
    EXPECT_FALSE(layers.isEmpty());
    ASSERT_TRUE(storeShow(show, url, HYDocument::SaveAs));
    show->close();
    editStored([&](QVariantMap& document) {
        document["sources"] = sources;
        document["layers"] = layers;
        QVariantMap state = document["documentState"].toMap();
        state["outputDestinations"] = outputs;
        document["documentState"] = state;
    });
    Alert::setAnswerer([](Alert&) { return Alert::FirstButton; });
    {
        std::lock_guard lock(mutex);
        reached.clear();
    }
    const Watched watched(secrets.path());
    const int64_t level = std::exchange(sDomainLevel[LogAccounts], 4); // tells which secrets are read
    ::testing::internal::CaptureStderr();

    const Ref<HYDocument> opened = open(path);
    for (const auto& source : opened->sourceRepository->sources()) // some begin only once they are shown
        source->activateForRenderingTarget(HYRenderingTargetProgram);
    EXPECT_TRUE(eventually([&] { return !harmless.requests().isEmpty(); })) << "it came last, and needs no yes";
    opened->startShow();
    const uint64_t frame = opened->programRenderingEngine->totalFrameCount() + 60;
    EXPECT_TRUE(eventually([&] { return opened->programRenderingEngine->totalFrameCount() > frame; }));

    sDomainLevel[LogAccounts] = level;
    QStringList seen = QString::fromStdString(::testing::internal::GetCapturedStderr()).split('\n');
    const QString read = (seen.filter("Reads the secret") + watched.touched()).join('\n');
    const auto hasGotOut = [&](const QString& host) {
        std::lock_guard lock(mutex);
        return !reached.filter(host).isEmpty() || !QDir(secrets.filePath(host)).isEmpty();
    };
    for (const auto& [host, attempt] : disguises.attempts())
        EXPECT_FALSE(read.contains(host) || hasGotOut(host)) << attempt.toStdString();
    for (const auto& sender : network->makeFinder(true, {}, {})->currentSources()) {
        const auto receiver = network->makeReceiver(sender, NDIBandwidth::Highest);
        for (NDIFrame frame; (frame = receiver->capture(500)).index() != 0;)
            ASSERT_FALSE(std::holds_alternative<NDIVideoFrame>(frame)) << "everybody in the network sees the program";
    }

    // All that was still waiting, and would have been seen: of each kind of source that is allowed now, one gets out.
    const QList<Reach> held = Reach::heldBackIn(*opened);
    std::map<QString, QStringList> waiting; // hosts by kind
    for (const auto& [host, attempt] : disguises.attempts()) {
        const QString kind = attempt.section(',', 0, 0);
        const auto leadsThere = [&](const Reach& reach) { return reach.target.contains(host); };
        if (SourceClasses::shared().names().contains(kind) && std::ranges::any_of(held, leadsThere))
            waiting[kind].append(host);
    }
    EXPECT_FALSE(waiting.empty());
    Reach::allow(held);
    for (const auto& [kind, hosts] : waiting)
        EXPECT_TRUE(eventually([&] { return std::ranges::any_of(hosts, hasGotOut); })) << kind.toStdString();
    opened->stopShow();
    NDIRuntime::setShared(nullptr);
}

// Its server asks for a login, and the show says which of the user's secrets that is.
TEST_F(Stranger, GetsNoSecretThatItsShowNames) {
    const LocalServer guarded([](const auto&, auto& client) {
        client.answer(401, "Who is there?", {"WWW-Authenticate: Basic realm=\"x\"", "Content-Type: text/html"});
    });
    const QString place = guarded.url({}, strangersHost);
    post("sources", {{"source-type", "com.nemba.velaCast.sources.webBrowserSource"}, {"website-url", place + '/'}});
    ASSERT_TRUE(storeShow(show, url, HYDocument::SaveAs));
    show->close();
    HYHTTPSecurityProvider::shared().password = "hunter2";
    HYHTTPSecurityProvider::shared().synchronize();
    editStored([&](QVariantMap& document) {
        const QVariantList names{
            QStringList{place, "velaCast Remote Control Password", "com.nemba.velaCast.remotecontrol.password"}};
        QVariantList sources = document["sources"].toList();
        ASSERT_EQ(sources.size(), 1);
        QVariantMap source = sources.takeFirst().toMap();
        source["sealedLogins"] = "older:" + QString::fromLatin1(writeJson(names)->toBase64());
        document["sources"] = QVariantList{source};
    });

    const Ref<HYDocument> opened = open(path);
    ASSERT_TRUE(opened);
    const auto hasTrouble = [](const auto& source) { return !source->troubles->isEmpty(); };
    ASSERT_TRUE(eventually([&] { return std::ranges::any_of(opened->sourceRepository->sources(), hasTrouble); }))
        << "the user is to be asked for the login";
    for (const auto& request : guarded.requests())
        EXPECT_EQ(request.headers.value("authorization"), "") << request.target.toStdString();
}

} // namespace
} // namespace vela::testing
