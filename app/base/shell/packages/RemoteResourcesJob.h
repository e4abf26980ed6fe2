#pragma once

#include "app/base/shell/packages/NMRemoteResourcesPackage.h"
#include "platform/net/HttpClient.h"

namespace vela {

// Downloads a package, checks every file and installs it. What was installed before stays whole until it is replaced.
class RemoteResourcesJob : public Object {
public:
    // Called once, on the main thread; the error is empty when the package is installed.
    using Completion = std::function<void(const Error& error)>;
    RemoteResourcesJob(const Ref<NMRemoteResourcesPackage>& package, Completion completion);

    const Ref<NMRemoteResourcesPackage> package;
    // From 0 to 1, which means installed. Changes on the main thread.
    Property<double> fractionCompleted{this, "fractionCompleted"};

    // Ends the job with the error UrlErrorCancelled, unless all is downloaded already.
    void cancel();

protected:
    void setup() override;

private:
    void downloadNext();
    void take(const Result<HttpAnswer>& answer);
    Result<void> install() const;
    void report(qint64 done);
    void end(const Error& error);

    const Queue queue_{QStringLiteral("RemoteResourcesJob")}; // on which the members below are touched
    Completion completion_;
    QString folder_; // of the downloaded files
    qsizetype next_ = 0;
    qint64 done_ = 0; // bytes of the files before that
    HttpTask task_;
    bool isCancelled_ = false;
};

} // namespace vela
