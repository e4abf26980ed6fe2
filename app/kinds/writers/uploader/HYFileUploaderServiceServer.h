#pragma once

#include "app/kinds/writers/uploader/HYFileUploaderService.h"
#include "platform/data/ChildProcess.h"

namespace vela {

// Sends the file over SSH with one of the system's tools. The user's keys and known hosts decide: nobody is asked
// anything. Names come from shows and from remote control, so those that a tool would take for more are refused.
class HYFileUploaderServiceServer : public HYFileUploaderService {
public:
    Property<QString> serverHost{this, "serverHost"}, serverUserName{this, "serverUserName"};
    Property<QString> serverFolderPath{this, "serverFolderPath"};

    bool isReady() const override { return !serverHost().isEmpty(); }
    QString summary() const override;
    // With user and folder, as others may have accounts on that server.
    Reach reach() const override;
    const Fields& fields() const override;

    // The tool with its arguments and input, or why there must be none.
    Result<ChildProcess::Options> buildShellCommandFor(const QString& path) const;
    // Why the tool has failed, as far as its output tells.
    static Error errorInOutput(const QString& output);

protected:
    virtual QString uploadShellCommandDisplayName() const = 0;
    virtual ChildProcess::Options command(const QString& path, const QString& target) const = 0;
    virtual void takeOutput(const QString& text);

    bool beginUpload(const Granted<QString>& path) override;
    void cancelUploadTask() override { uploadTask_.reset(); }

private:
    Result<QString> remoteTarget() const;
    Result<void> launch(const Granted<QString>& path);
    void uploadTaskDidTerminate(int status);

    std::unique_ptr<ChildProcess> uploadTask_;
    QByteArray lastOutput_;
};

class HYFileUploaderServiceSftp : public HYFileUploaderServiceServer {
public:
    static inline const QString identifier = QStringLiteral("com.nemba.fileuploaderservice.sftp");
    QString serviceTypeIdentifier() const override { return identifier; }

protected:
    QString uploadShellCommandDisplayName() const override { return QStringLiteral("sftp"); }
    ChildProcess::Options command(const QString& path, const QString& target) const override;
    void takeOutput(const QString&) override {}
};

class HYFileUploaderServiceScp : public HYFileUploaderServiceServer {
public:
    static inline const QString identifier = QStringLiteral("com.nemba.fileuploaderservice.scp");
    QString serviceTypeIdentifier() const override { return identifier; }

protected:
    QString uploadShellCommandDisplayName() const override { return QStringLiteral("scp"); }
    ChildProcess::Options command(const QString& path, const QString& target) const override;
};

class HYFileUploaderServiceRsync : public HYFileUploaderServiceServer {
public:
    static inline const QString identifier = QStringLiteral("com.nemba.fileuploaderservice.rsync");
    QString serviceTypeIdentifier() const override { return identifier; }
    // The first percentage in it, from 0 to 1; -1 without one.
    static double extractUploadProgressFrom(const QString& text);

protected:
    QString uploadShellCommandDisplayName() const override { return QStringLiteral("rsync"); }
    ChildProcess::Options command(const QString& path, const QString& target) const override;
    void takeOutput(const QString& text) override;
};

} // namespace vela
