#include "libs/callroom/callservice/CallService.h"
#include "platform/data/Bundle.h"
#include "platform/data/Files.h"

#include <QCommandLineParser>
#include <QCoreApplication>
#include <QFile>
#include <QStandardPaths>
#include <csignal>
#include <unistd.h>

namespace {

[[noreturn]] void fail(const QString& text) {
    fprintf(stderr, "velacast-calls: %s\n", qPrintable(text));
    _exit(1);
}

QByteArray contentsOf(const QString& path) {
    if (path.isEmpty()) return {};
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) fail(path + ": " + file.errorString());
    return file.readAll();
}

} // namespace

int main(int argc, char** argv) {
    using namespace vela;
    signal(SIGPIPE, SIG_IGN);
    const QCoreApplication application(argc, argv); // tells where the resources lie
    QCommandLineParser parser;
    parser.setApplicationDescription("Brings velaCast and the guests of its shows together.");
    parser.addHelpOption();
    parser.addOptions({
        {"port", "Listens on this port; 0 takes a free one.", "port", "8991"},
        {"public", "Listens on all addresses, not only on this computer's own. Wants a password."},
        {"password", "Only who knows what this file holds can make calls; made when it is missing.", "file"},
        {"certificate", "Speaks https with this certificate chain (PEM).", "file"},
        {"key", "The certificate's key (PEM).", "file"},
        {"ice-servers", "STUN and TURN servers, one address a line.", "file"},
        {"turn-secret", "Shared with the TURN servers that are listed without a user.", "file"},
        {"secret", "Signs the ids of calls; made when it is missing.", "file",
         QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) + "/velacast-calls/secret"},
    });
    parser.process(application);

    bool isNumber = false;
    const int wantedPort = parser.value("port").toUShort(&isNumber);
    if (!isNumber) fail("The port is no number from 0 to 65535.");
    if (parser.isSet("certificate") != parser.isSet("key")) fail("--certificate and --key go together.");
    if (parser.isSet("public") && !parser.isSet("password"))
        fail("--public goes with --password, or everybody could make calls here.");
    const auto password = parser.isSet("password") ? secretAt(parser.value("password")) : QByteArray();
    if (!password) fail(password.error().localizedDescription());
    if (parser.isSet("password") && password->trimmed().isEmpty()) fail("The file of --password is empty.");
    const auto ids = CallIDs::withSecretAt(parser.value("secret"));
    if (!ids) fail(ids.error().localizedDescription());

    const QString servers = QString::fromUtf8(contentsOf(parser.value("ice-servers")));
    CallService service(*ids, {.pageFolder = Bundle::main().resourcePath() + "/call",
                               .iceServers = {servers.simplified().split(u' ', Qt::SkipEmptyParts),
                                              contentsOf(parser.value("turn-secret")).trimmed()},
                               .password = password->trimmed(),
                               .loopbackOnly = !parser.isSet("public"),
                               .certificate = contentsOf(parser.value("certificate")),
                               .key = contentsOf(parser.value("key"))});
    const auto port = service.start(wantedPort);
    if (!port) fail(port.error().localizedDescription());
    printf("Listening on port %d\n", *port);
    fflush(stdout);
    // A certificate lives for some weeks, the service for longer.
    const auto certificate = [&] {
        return std::pair(readFile(parser.value("certificate")).valueOr({}), readFile(parser.value("key")).valueOr({}));
    };
    for (auto known = certificate();; sleep(60))
        if (const auto now = certificate(); now != known && service.renewCertificate(now.first, now.second))
            known = now;
}
