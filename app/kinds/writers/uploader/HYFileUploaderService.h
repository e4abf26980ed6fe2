#pragma once

#include "app/base/shell/events/Troubles.h"
#include "app/core/show/Field.h"
#include "app/core/show/Reach.h"
#include "platform/object/Property.h"
#include "platform/object/Result.h"

namespace vela {

// One way of getting a file to another place. One upload at a time, whose end is told once, by one of the two
// notifications below. Main thread; made and restored on any.
class HYFileUploaderService : public Object {
public:
    virtual QString serviceTypeIdentifier() const = 0;
    virtual bool isReady() const = 0;
    // Whether the user has named a destination, which may be away now.
    virtual bool isSetUp() const { return isReady(); }
    // Looks anew whether it is there, and tells on the main thread what is wrong. A disk may have to wake up.
    virtual void findDestination(const std::function<void(const Error&)>& then) const { then({}); }
    virtual QString summary() const = 0;
    // What it lacks, if it can say more than that it is not ready.
    virtual Trouble missing() const { return {}; }
    // Where files go; harmless when that is an account of the user's.
    virtual Reach reach() const = 0;
    // Tells places apart, also accounts of the user's.
    virtual QString destination() const { return reach().target; }
    // Observed, not read: changes whenever one of those above may have.
    Property<int> revision{this, "revision"};

    // False when it can't begin. An upload that still runs ends without a word.
    bool startUpload(const Granted<QString>& path);
    // Nothing happens while no upload runs. The file stays where it is.
    void cancelUploadWithError(const Error& error);
    Property<double> fractionCompleted{this, "fractionCompleted"};

    // What the user sets; saving, undo and remote control follow from it.
    virtual const Fields& fields() const = 0;
    virtual QVariantMap dictionaryRepresentation() const;
    virtual void restoreFromDictionaryRepresentation(const QVariantMap& dictionary);
    virtual QVariantMap apiRepresentation() const;
    virtual void updateWithApiRepresentation(const QVariantMap& attributes);
    // Takes what was locked when it was restored, now that it can be read.
    virtual void openLockedSecrets() {}

protected:
    void setup() override;
    void revise() { revision = revision() + 1; }

    // The outcome comes later, never before this has returned.
    virtual bool beginUpload(const Granted<QString>& path) = 0;
    // Stops whatever is under way, without waiting.
    virtual void cancelUploadTask() = 0;
    void finishedUpload();
    bool isUploading() const { return bool(upload_); }

    // The handler as a function for the main queue, which does nothing once the present upload has ended.
    template <typename Handler> auto duringThisUpload(Handler handler) {
        return [weak = weakOf(this), upload = std::weak_ptr(upload_), handler](const auto&... arguments) {
            if (const auto self = weak.lock(); self && !upload.expired()) handler(arguments...);
        };
    }
    // Expires with the present upload; for other threads.
    std::weak_ptr<void> presentUpload() const { return upload_; }

    static Reach sendingTo(const QString& destination) { return {QStringLiteral("Send recordings to"), destination}; }

private:
    bool end();

    std::shared_ptr<void> upload_;
    std::vector<Token> fieldTokens_;
};

inline const QString HYFileUploaderErrorDomain = QStringLiteral("com.nemba.velacast.fileuploader");
// "File upload failed." and the reason.
Error uploadError(int code, const QString& reason);

// With the service as sender. The second has an Error under "error", unless the user has stopped the upload.
inline const QString HYFileUploaderServiceDidFinishUploadNotification =
    QStringLiteral("HYFileUploaderServiceDidFinishUploadNotification");
inline const QString HYFileUploaderServiceDidCancleUploadNotification =
    QStringLiteral("HYFileUploaderServiceDidCancleUploadNotification");

} // namespace vela
