#include "app/base/shell/packages/NMRemoteResourcesController.h"
#include "platform/data/Json.h"
#include "platform/testing/LocalServer.h"
#include "platform/testing/Testing.h"

#include <QBuffer>
#include <QCryptographicHash>
#include <QDir>
#include <QTemporaryDir>
#include <gtest/gtest.h>

using namespace vela;
using vela::testing::LocalServer;
using vela::testing::spinUntil;

namespace {

QVariantMap file(const QString& path, const QByteArray& data) {
    return {{"path", path},
            {"url", "files/" + path},
            {"size", data.size()},
            {"sha256", QString::fromLatin1(QCryptographicHash::hash(data, QCryptographicHash::Sha256).toHex())}};
}

QVariantMap item(const QString& source, const QStringList& destinations) {
    return {{"source", source}, {"destinations", destinations}};
}

QVariantMap package(const QString& identifier, const QString& type, const QString& title, const QVariantList& files,
                    const QVariantList& items) {
    QVariantMap result{{"identifier", identifier}, {"type", type}, {"files", files}, {"installItems", items}};
    if (!title.isEmpty()) result["titles"] = QVariantMap{{"en", title}, {"de", "Titel"}};
    return result;
}

const QByteArray Layer = "composition", Plist = "show";
const QString Layers = "%RemoteResources%/Layers";

// A server with an index and files, and a controller that has loaded it.
struct Shop {
    explicit Shop(const QVariantList& packages) : index(*writeJson(QVariantMap{{"packages", packages}})) {
        bool isLoaded = false;
        controller->loadIndex(QUrl(server.url("/shop/index.json")), [&] { isLoaded = true; });
        EXPECT_TRUE(controller->isLoading());
        bool hasWaited = false;
        controller->waitForResourceIndexToBeLoaded([&] { hasWaited = true; });
        EXPECT_FALSE(hasWaited);
        isOpen = true;
        isOpen.notify_all();
        EXPECT_TRUE(spinUntil([&] { return isLoaded && hasWaited; }));
    }
    void serve(const LocalServer::Request& request, LocalServer::Client& client) {
        isOpen.wait(false);
        if (request.target == "/shop/index.json")
            client.answer(200, index);
        else if (request.target.endsWith("Fancy.hylayer"))
            client.answer(200, Layer);
        else if (request.target.endsWith("/Document.plist"))
            client.answer(200, Plist);
        else if (request.target.endsWith("/slow"))
            client.waitForEnd();
        else
            client.answer(404);
    }
    Ref<NMRemoteResourcesPackage> package(const QString& identifier) const {
        for (auto& one : controller->packages())
            if (one->identifier == identifier) return one;
        return nullptr;
    }
    // Installs the package and answers the error's code.
    int install(const QString& identifier, bool cancels = false) {
        std::optional<Error> error;
        auto job = controller->downloadAndInstall(package(identifier), [&](const Error& e) { error = e; });
        EXPECT_EQ(controller->jobs(), QList{job});
        if (cancels) job->cancel();
        EXPECT_TRUE(spinUntil([&] { return error.has_value(); }));
        EXPECT_TRUE(controller->jobs().isEmpty());
        EXPECT_EQ(job->fractionCompleted == 1, !*error);
        return int(error->code());
    }
    QByteArray read(const QString& path) const {
        QFile file(folder.filePath(path));
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    }

    QByteArray index;
    std::atomic<bool> isOpen = false;
    QTemporaryDir folder;
    LocalServer server{[this](const auto& request, auto& client) { serve(request, client); }};
    Ref<NMRemoteResourcesController> controller = make<NMRemoteResourcesController>(folder.path());
};

} // namespace

TEST(RemoteResources, InstallsAndRemovesPackages) {
    Shop shop({package("P1", "remote.layer.lowerthirds", "Fancy", {file("Fancy.hylayer", Layer)},
                       {item("Fancy.hylayer", {Layers, "%RemoteResources%/Sources"})}),
               package("T1", "remote.template.quickstart", "Talk",
                       {file("Talk.hyshow/Document.plist", Plist), file("Talk.hyshow/Media/Document.plist", Plist)},
                       {item("Talk.hyshow", {"%RemoteResources%/Templates"})})});
    auto layer = shop.package("P1"), show = shop.package("T1");
    ASSERT_TRUE(layer && show);
    EXPECT_FALSE(shop.controller->isInstalled(*layer));
    EXPECT_EQ(shop.install("P1"), 0);
    EXPECT_TRUE(shop.controller->isInstalled(*layer));
    EXPECT_EQ(shop.read("Layers/Fancy.hylayer"), Layer);
    EXPECT_EQ(shop.read("Sources/Fancy.hylayer"), Layer);
    EXPECT_EQ(shop.install("P1"), 0); // once more, over itself

    EXPECT_EQ(shop.install("T1"), 0);
    EXPECT_EQ(shop.read("Templates/Talk.hyshow/Media/Document.plist"), Plist);
    EXPECT_TRUE(show->localPath().endsWith("/remote.template.quickstart.T1"));
    EXPECT_EQ(shop.read("remote.template.quickstart.T1/Document.plist"), Plist);

    EXPECT_TRUE(shop.controller->uninstall(*layer));
    EXPECT_FALSE(shop.controller->isInstalled(*layer));
    shop.controller->resetInstalledPackages();
    EXPECT_FALSE(shop.controller->isInstalled(*show));
    EXPECT_FALSE(QFileInfo(show->localPath()).isSymLink());
}

TEST(RemoteResources, AFailedDownloadLeavesWhatWasThere) {
    QVariantMap damaged = file("Fancy.hylayer", Layer), missing = file("none", Layer), slow = file("slow", Layer);
    damaged["sha256"] = QString(64, '0');
    Shop shop(
        {package("good", "remote.layer.a", "", {file("Fancy.hylayer", Layer)}, {item("Fancy.hylayer", {Layers})}),
         package("damaged", "remote.layer.a", "", {damaged}, {item("Fancy.hylayer", {Layers})}),
         package("missing", "remote.layer.a", "", {file("Fancy.hylayer", Layer), missing}, {item("none", {Layers})}),
         package("slow", "remote.layer.a", "", {slow}, {item("slow", {Layers})})});
    ASSERT_EQ(shop.install("good"), 0);
    EXPECT_NE(shop.install("damaged"), 0);
    EXPECT_NE(shop.install("missing"), 0);
    EXPECT_EQ(shop.install("slow", true), UrlErrorCancelled);
    EXPECT_EQ(shop.read("Layers/Fancy.hylayer"), Layer);
    EXPECT_EQ(QDir(shop.folder.filePath("Layers")).entryList(QDir::Files | QDir::Hidden), QStringList("Fancy.hylayer"));
}

TEST(RemoteResources, AnIndexCannotWriteElsewhere) {
    const QVariantMap good = file("a", "a");
    auto with = [](QVariantMap map, const char* key, const QVariant& value) {
        map[key] = value;
        return map;
    };
    const QVariantMap sound = package("ok", "remote.layer.a", "", {good}, {item("a", {Layers})});
    QVariantList packages{sound, "text"};
    for (auto& identifier : {"", "..", "a/b", "a.b"}) packages += with(sound, "identifier", identifier);
    for (auto& type : {"", "../x"}) packages += with(sound, "type", type);
    for (auto& destination : {"/tmp", "%RemoteResources%/../x", "%RemoteResources%", "%RemoteResources%x/y", "Layers"})
        packages += with(sound, "installItems", QVariantList{item("a", {destination})});
    for (auto& source : {"../a", "/etc/passwd", ""})
        packages += with(sound, "installItems", QVariantList{item(source, {Layers})});
    for (auto& path : {"../a", "/tmp/a", "b//a"})
        packages += with(sound, "files", QVariantList{with(good, "path", path)});
    packages += with(sound, "files", QVariantList{with(good, "url", "file:///etc/passwd")});
    packages += with(sound, "files", QVariantList{with(good, "sha256", "")});
    packages += with(with(sound, "type", "remote.template.a"), "identifier", "t");
    packages += with(sound, "identifier", "last");
    Shop shop(packages);
    QStringList admitted;
    for (auto& one : shop.controller->packages()) admitted += one->identifier;
    EXPECT_EQ(admitted.join(' ').toStdString(), "ok last");
}

TEST(RemoteResources, AnswersPlainQuestionsByIdentifier) {
    using Controller = NMRemoteResourcesController;
    EXPECT_EQ(Controller::getPackageTitle("P1"), "");
    EXPECT_TRUE(Controller::getPackagesIDs("").isEmpty());

    const QVariantList files{file("Fancy.hylayer", Layer)}, items{item("Fancy.hylayer", {Layers})};
    QImage picture(2, 1, QImage::Format_RGB32);
    picture.fill(Qt::red);
    QByteArray png;
    QBuffer buffer(&png);
    picture.save(&buffer, "PNG");
    QVariantMap first = package("P1", "remote.layer.lowerthirds", "Fancy", files, items);
    first["thumbnail"] = "p1.png";
    first["helpURLs"] = QVariantMap{{"en", "https://help.example"}};
    const QVariantList packages{first, package("P1", "remote.layer.b", "Second", files, items),
                                package("S1", "remote.source.remote.layer.x", "", files, items)};
    const QByteArray index = *writeJson(QVariantMap{{"packages", packages}});
    LocalServer server([&](const LocalServer::Request& request, LocalServer::Client& client) {
        client.answer(200, request.target == "/p1.png" ? png : request.target == "/index" ? index : Layer);
    });
    auto& shared = Controller::shared();
    bool isLoaded = false;
    shared.loadIndex(QUrl(server.url("/index")), [&] { isLoaded = true; });
    ASSERT_TRUE(spinUntil([&] { return isLoaded; }));

    EXPECT_EQ(Controller::getPackagesIDs("remote.layer."), QStringList({"P1", "P1"}));
    EXPECT_EQ(Controller::getPackageNames("remote."), QStringList({"Fancy", "Second", "-"}));
    EXPECT_EQ(Controller::getPackageTitle("P1"), "Fancy");
    EXPECT_EQ(Controller::getPackageTitle("S1"), "");
    Controller::getPackage("P1")->type = "changed by the list of templates";
    EXPECT_EQ(Controller::getCategory("P1", "remote.layer."), "lowerthirds");
    EXPECT_EQ(Controller::getCategory("S1", "remote."), "source.layer.x");
    EXPECT_EQ(Controller::getPackageHelpURL("P1"), "https://help.example");
    EXPECT_TRUE(Controller::isRemotePackage("P1"));
    EXPECT_FALSE(Controller::isRemotePackage("P2"));

    Controller::uninstallPackage("P1");
    EXPECT_FALSE(Controller::isPackageInstalled("P1"));
    EXPECT_TRUE(Controller::getLayerPackageDestinationURL("P1").isEmpty());
    bool isDone = false;
    EXPECT_FALSE(Controller::downloadAndInstallPackage("P2", [&] { isDone = true; }));
    ASSERT_TRUE(Controller::downloadAndInstallPackage("P1", [&] { isDone = true; }));
    ASSERT_TRUE(spinUntil([&] { return isDone; }));
    EXPECT_TRUE(QFileInfo::exists(Controller::getLayerPackageDestinationURL("P1").toLocalFile()));
    Controller::uninstallPackage("P1");

    std::optional<QImage> image;
    Controller::setPackageThumbnail("P1", [&](const QImage& loaded) { image = loaded; });
    ASSERT_TRUE(spinUntil([&] { return image.has_value(); }));
    EXPECT_EQ(image->size(), QSize(2, 1));
}
