#include "app/kinds/writers/uploader/HYFileUploaderServiceServer.h"

#include "platform/object/Try.h"
#include "platform/threads/Log.h"

#include <QFileInfo>
#include <QRegularExpression>

namespace vela {

namespace {

enum ErrorCode { UnknownHost = -2, PermissionDenied = -3, FolderNotFound = -4, ToolFailed = -5, RefusedName = -6 };

constexpr int keptOutput = 16384; // bytes
// Whatever the user's configuration says, and without a question in some other program's window.
const QString onlyKnownHosts = QStringLiteral("-oStrictHostKeyChecking=yes");

bool matches(const QString& text, const char* pattern) {
    return QRegularExpression(QRegularExpression::anchoredPattern(QString::fromLatin1(pattern))).match(text).hasMatch();
}

Error refusedName(const char* what) {
    return uploadError(RefusedName, QStringLiteral("The %1 has characters that can't be used.").arg(what));
}

} // namespace

const Fields& HYFileUploaderServiceServer::fields() const {
    static const Fields own{{.key = "serverHost", .name = "Upload Server"},
                            {.key = "serverUserName", .name = "User Name"},
                            {.key = "serverFolderPath", .apiKey = "serverFolderPath", .name = "Upload Folder"}};
    return own;
}

QString HYFileUploaderServiceServer::summary() const {
    const QString host = serverHost;
    return "Server Upload" + (host.isEmpty() ? QString() : " to " + host) + " by " + uploadShellCommandDisplayName();
}

Result<QString> HYFileUploaderServiceServer::remoteTarget() const {
    const QString user = QString(serverUserName()).remove(' ');
    QString host = QString(serverHost()).remove(' '), folder = QString(serverFolderPath()).replace(' ', '_');
    if (matches(host, R"([\da-fA-F]*:[\da-fA-F]*:[\da-fA-F:.]*)")) host = '[' + host + ']';
    if (!matches(host, R"(\w[\w.-]*|\[[\da-fA-F:.]+\])")) return refusedName("host");
    if (!matches(user, R"((\w[\w.@+-]*)?)")) return refusedName("user name");
    // rsync hands the folder to a shell of the server, and older ones leave backticks and a leading colon their
    // meaning.
    if (!matches(folder, R"((?!:)[^\x00-\x1f`]*)")) return refusedName("folder");

    if (folder == u"~" || folder.startsWith(u"~/")) folder = folder.mid(2); // all tools begin in the home folder
    // Without the slash the name of a missing folder becomes that of the file.
    if (!folder.isEmpty() && !folder.endsWith('/')) folder += '/';
    return (user.isEmpty() ? host : user + '@' + host) + ':' + folder;
}

// Of a refused name nothing is sent.
Reach HYFileUploaderServiceServer::reach() const {
    const auto target = remoteTarget();
    if (!target) return Reach::harmless();
    return sendingTo(target->endsWith(':') ? target->chopped(1) : *target);
}

Result<ChildProcess::Options> HYFileUploaderServiceServer::buildShellCommandFor(const QString& path) const {
    TRY(const auto target, remoteTarget());
    if (!matches(path, R"([^\x00-\x1f]+)")) return refusedName("file name");
    return command(QFileInfo(path).absoluteFilePath(), target);
}

bool HYFileUploaderServiceServer::beginUpload(const Granted<QString>& path) {
    if (!isReady()) return false;
    if (const auto launched = launch(path); !launched)
        Queue::main().async(duringThisUpload([this, error = launched.error()] { cancelUploadWithError(error); }));
    return true;
}

Result<void> HYFileUploaderServiceServer::launch(const Granted<QString>& path) {
    TRY(auto options, buildShellCommandFor(*path));
    lastOutput_.clear();
    options.mergesErrors = true;
    options.onOutput = duringThisUpload([this](const QByteArray& bytes) {
        lastOutput_ = (lastOutput_ + bytes).right(keptOutput);
        takeOutput(QString::fromUtf8(bytes));
    });
    options.onEnd = duringThisUpload([this](int status) { uploadTaskDidTerminate(status); });
    TRY(uploadTask_, ChildProcess::start(path.as([&](const QString&) { return options; })));
    return {};
}

void HYFileUploaderServiceServer::takeOutput(const QString& text) {
    velaLog(LogGeneral, 1, "Received output: " + text.trimmed());
}

// The output is asked only now: it repeats the file's name, which may read like an error.
void HYFileUploaderServiceServer::uploadTaskDidTerminate(int status) {
    if (status == 0) return finishedUpload();
    cancelUploadWithError(errorInOutput(QString::fromUtf8(lastOutput_)));
}

Error HYFileUploaderServiceServer::errorInOutput(const QString& output) {
    QStringList lines = output.split('\n');
    // What ssh tells of its work. The lines of scp begin with its name.
    lines.removeIf([](const QString& line) { return line.startsWith("debug1: "); });
    const QString text = lines.join('\n');
    if (text.contains("WARNING: REMOTE HOST IDENTIFICATION HAS CHANGED!") ||
        text.contains("Host key verification failed."))
        return uploadError(UnknownHost, "You need to add this server to your SSH list of known hosts. Please contact "
                                        "your system administrator.");
    if (text.contains("Permission denied"))
        return uploadError(PermissionDenied,
                           "Server responds 'Permission denied'. Please check your user name and ssh keys.");
    // By SFTP, as sftp and scp speak it, a server only says that it could not write.
    for (const char* sign : {"No space left on device", "quota exceeded", "write remote \""})
        if (text.contains(sign))
            return uploadError(ToolFailed, "The server could not store all of it. Its disk may be full.");
    if ((text.contains("File") && text.contains("not found.")) || text.contains("No such file or directory"))
        return uploadError(FolderNotFound, "Server responds 'Folder not found'. Please check the folder for upload.");
    for (const QString& line : std::as_const(lines)) // there was no connection
        if (line.startsWith("ssh: ")) return uploadError(ToolFailed, line.mid(5).trimmed() + '.');
    return uploadError(ToolFailed, QStringLiteral("An unknown error occurred (%1).").arg(int(ToolFailed)));
}

ChildProcess::Options HYFileUploaderServiceSftp::command(const QString& path, const QString& target) const {
    const QString quoted = '"' + QString(path).replace("\\", "\\\\").replace("\"", "\\\"") + '"';
    return {.program = "/usr/bin/sftp",
            .arguments = {"-oBatchMode=no", onlyKnownHosts, "-b", "-", "--", target},
            .input = "put " + quoted.toUtf8() + '\n'};
}

ChildProcess::Options HYFileUploaderServiceScp::command(const QString& path, const QString& target) const {
    return {.program = "/usr/bin/scp", .arguments = {"-v", onlyKnownHosts, "--", path, target}};
}

ChildProcess::Options HYFileUploaderServiceRsync::command(const QString& path, const QString& target) const {
    return {.program = "/usr/bin/rsync",
            .arguments = {"--progress", "-e", "ssh " + onlyKnownHosts, "--", path, target}};
}

double HYFileUploaderServiceRsync::extractUploadProgressFrom(const QString& text) {
    for (QString piece : text.split(' '))
        if (piece.endsWith('%')) return std::clamp(piece.remove('%').toDouble() / 100, 0.0, 1.0);
    return -1;
}

void HYFileUploaderServiceRsync::takeOutput(const QString& text) {
    HYFileUploaderServiceServer::takeOutput(text);
    if (const double fraction = extractUploadProgressFrom(text); fraction >= 0) fractionCompleted = fraction;
}

} // namespace vela
