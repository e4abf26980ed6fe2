#include "app/kinds/writers/uploader/HYFileUploaderService.h"

#include "platform/object/NotificationCenter.h"
#include "platform/threads/ThreadChecks.h"

namespace vela {

Error uploadError(int code, const QString& reason) {
    return Error::describing(HYFileUploaderErrorDomain, code, "File upload failed. " + reason);
}

void HYFileUploaderService::setup() {
    for (const Field& field : fields())
        fieldTokens_.push_back(observe(this, field.key, [this](const Change&) { revise(); }));
}

bool HYFileUploaderService::startUpload(const Granted<QString>& path) {
    requireMainThread();
    end();
    if (path->isEmpty()) return false;
    upload_ = std::make_shared<char>();
    fractionCompleted = 0;
    if (!beginUpload(path)) upload_.reset();
    return isUploading();
}

bool HYFileUploaderService::end() {
    requireMainThread();
    if (!std::exchange(upload_, {})) return false;
    cancelUploadTask();
    return true;
}

void HYFileUploaderService::finishedUpload() {
    if (end()) NotificationCenter::shared().post(HYFileUploaderServiceDidFinishUploadNotification, this);
}

void HYFileUploaderService::cancelUploadWithError(const Error& error) {
    if (!end()) return;
    QVariantMap userInfo;
    if (error) userInfo["error"] = QVariant::fromValue(error);
    NotificationCenter::shared().post(HYFileUploaderServiceDidCancleUploadNotification, this, userInfo);
}

QVariantMap HYFileUploaderService::dictionaryRepresentation() const {
    QVariantMap dictionary;
    fields().save(*this, dictionary);
    return dictionary;
}

void HYFileUploaderService::restoreFromDictionaryRepresentation(const QVariantMap& dictionary) {
    fields().restore(*this, dictionary);
}

QVariantMap HYFileUploaderService::apiRepresentation() const {
    QVariantMap attributes;
    fields().addAPIData(*this, attributes);
    return attributes;
}

void HYFileUploaderService::updateWithApiRepresentation(const QVariantMap& attributes) {
    fields().updateWithAPIData(*this, attributes);
}

} // namespace vela
