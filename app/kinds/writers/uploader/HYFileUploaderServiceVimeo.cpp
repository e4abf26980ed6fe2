#include "app/kinds/writers/uploader/HYFileUploaderServiceVimeo.h"

#include "app/base/shell/events/SecretTrouble.h"
#include "app/kinds/writers/files/FolderState.h"
#include "libs/accounts/AccountChanges.h"
#include "libs/accounts/NMAccountManager.h"
#include "libs/accounts/web/Answers.h"
#include "libs/accounts/web/Printable.h"
#include "libs/accounts/web/WebServices.h"
#include "libs/foundation/Paths.h"
#include "platform/data/Json.h"
#include "platform/data/UserDefaults.h"
#include "platform/data/Values.h"
#include "platform/threads/Log.h"
#include "platform/ui/Desktop.h"

#include <QFileInfo>

namespace vela {

namespace {

const QString passwordKey = QStringLiteral("fileUploaderVideoPassword");
constexpr int transferFailed = -7;

Ref<NMAccount> vimeoAccountFor(const QString& uuid) {
    const auto account = NMAccountManager::shared().accountFor(QUuid(uuid));
    return account && account->serviceType() == NMWebServiceProvider::vimeo ? account : nullptr;
}

} // namespace

void HYFileUploaderServiceVimeo::setup() {
    HYFileUploaderService::setup();
    accountChanges_ = observeAccountChanges(this, [this] { revise(); });
}

const Fields& HYFileUploaderServiceVimeo::fields() const {
    static const Fields own{{.key = "listingOption", .name = "Listing", .min = 0, .max = 4, .storedKey = "listing"},
                            {.key = "downloadOption", .name = "Download Option", .min = 0, .max = 2},
                            {.key = "videoPassword", .name = "Video Password", .isStored = false},
                            {.key = "videoTitle", .name = "Video Title", .storedKey = "title"},
                            {.key = "videoDescription", .name = "Video Description", .storedKey = "description"}};
    return own;
}

Ref<NMAccount> HYFileUploaderServiceVimeo::vimeoAccount() const {
    return vimeoAccountFor(accountUUID_);
}

QString HYFileUploaderServiceVimeo::summary() const {
    const auto account = vimeoAccount();
    const QString userName = account ? account->userName() : QString();
    return "Upload to Vimeo" + (userName.isEmpty() ? QString() : " - " + userName);
}

void HYFileUploaderServiceVimeo::openViewLinkInBrowser() const {
    if (!openURL(QUrl(viewLink()))) beep();
}

void HYFileUploaderServiceVimeo::copyViewLinkToPasteboard() const {
    viewLink().isEmpty() ? beep() : copyToClipboard(viewLink());
}

Trouble HYFileUploaderServiceVimeo::missing() const {
    return listingOption() == Password && videoPassword().isEmpty() ? troubleWithPassword(missingPassword) : Trouble();
}

// ---- Saving and remote control

QVariantMap HYFileUploaderServiceVimeo::dictionaryRepresentation() const {
    QVariantMap dictionary = HYFileUploaderService::dictionaryRepresentation();
    if (!accountUUID_().isEmpty()) dictionary[accountKey] = accountUUID_();
    dictionary[passwordKey] = sealedPassword_.seal({{passwordKey, videoPassword()}});
    return dictionary;
}

void HYFileUploaderServiceVimeo::restoreFromDictionaryRepresentation(const QVariantMap& dictionary) {
    openPassword(stringValue(dictionary[passwordKey]).value_or(QString()));
    updateWithApiRepresentation(dictionary);
}

void HYFileUploaderServiceVimeo::openPassword(const QString& sealed) {
    videoPassword = sealedPassword_.open(sealed)[passwordKey].toString();
    missingPassword = sealedPassword_.obstacle();
    revise();
}

void HYFileUploaderServiceVimeo::openLockedSecrets() {
    if (sealedPassword_.isLocked()) openPassword(sealedPassword_.seal({{passwordKey, videoPassword()}}));
}

QVariantMap HYFileUploaderServiceVimeo::apiRepresentation() const {
    QVariantMap attributes = dictionaryRepresentation();
    attributes.remove(passwordKey);
    if (isUploading()) attributes["uploadProgress"] = fractionCompleted();
    if (!viewLink().isEmpty()) attributes["viewLink"] = viewLink();
    return attributes;
}

void HYFileUploaderServiceVimeo::updateWithApiRepresentation(const QVariantMap& attributes) {
    fields().restore(*this, attributes);
    if (const auto password = stringValue(attributes["password"])) videoPassword = *password;
    const auto uuid = stringValue(attributes[accountKey]);
    if (uuid && (vimeoAccountFor(*uuid) || !vimeoAccount())) accountUUID_ = *uuid;
    revise();
}

// ---- Uploading

QVariantMap HYFileUploaderServiceVimeo::creationParameters(const QString& path, qint64 size) const {
    QVariantMap parameters{{"upload", QVariantMap{{"approach", "tus"}, {"size", size}}},
                           {"name", videoTitle().isEmpty() ? QFileInfo(path).completeBaseName() : videoTitle()},
                           {"description", videoDescription().isEmpty() ? "" : videoDescription()}};
    QVariantMap privacy;
    if (const QString view = QStringList{"", "anybody", "unlisted", "nobody", "password"}.value(listingOption);
        !view.isEmpty())
        privacy["view"] = view;
    if (downloadOption() != DefaultDownload) privacy["download"] = downloadOption() == DownloadAllowed ? 1 : 0;
    if (!privacy.isEmpty()) parameters["privacy"] = privacy;

    const QString password = videoPassword().isEmpty()
                                 ? UserDefaults::standard().stringValue("HYFileUploaderDefaultVideoPassword")
                                 : videoPassword();
    if (listingOption() == Password && !password.isEmpty()) parameters["password"] = password;
    return parameters;
}

bool HYFileUploaderServiceVimeo::beginUpload(const Granted<QString>& granted) {
    const QString path = *granted;
    const auto account = vimeoAccount();
    if (!account || account->accessToken().isEmpty()) return false;
    viewLink = QString();
    const auto create = [this, path, token = account->accessToken().toUtf8()](const std::optional<qint64>& size) {
        if (!size)
            return cancelUploadWithError(uploadError(transferFailed, "The disk of the recording does not answer."));
        const HttpRequest request{.url = WebServices::shared().url(NMWebServiceProvider::vimeo, "api", "/me/videos"),
                                  .method = "POST",
                                  .headers = {{"Authorization", "Bearer " + token},
                                              {"Content-Type", "application/json"},
                                              {"Accept", "application/vnd.vimeo.*+json;version=3.4"}},
                                  .body = writeJson(creationParameters(path, *size)).valueOr({}),
                                  .sizeLimit = largestAnswer};
        task_ = sendRequest(request, Queue::main(),
                            duringThisUpload([this, path, size = *size](const Result<HttpAnswer>& answer) {
                                didCreate(answer, path, size);
                            }));
    };
    const auto measure = [path] { return qint64(fileSize(path)); };
    askDisk(path, Seconds(5), measure, duringThisUpload(create));
    return true;
}

void HYFileUploaderServiceVimeo::fail(const QString& logLine, const Error& error) {
    velaLog(LogGeneral, 1, logLine);
    cancelUploadWithError(error);
}

void HYFileUploaderServiceVimeo::didCreate(const Result<HttpAnswer>& answer, const QString& path, qint64 size) {
    if (!answer) return fail("Error: " + answer.error().localizedDescription(), answer.error());
    const auto json = readJson(answer->body);
    if (!json)
        return fail("Error parsing JSON: " + json.error().localizedDescription() + "\n\n" + printableBody(answer->body),
                    json.error());
    const QVariantMap response = json->toMap();
    if (const auto refusal = Refusal::in(response, answer->status))
        return fail("Vimeo has refused the upload: " + printable(response),
                    Error("com.vimeo.error", answer->status,
                          {{ErrorDescriptionKey, refusal->text},
                           {ErrorRecoverySuggestionKey, refusal->advice(NMWebServiceProvider::vimeo)}}));
    const auto link = stringValue(response["upload"].toMap()["upload_link"]);
    if (!link)
        return fail(
            "Can't get upload URL from dictionary: " + printable(*json),
            Error::describing(CocoaErrorDomain, -1, "File upload failed. Vimeo named no address to upload to."));

    viewLink = textOf(response["link"]);
    // Not the whole answer: whoever knows the upload link can write the video.
    if (viewLink().isEmpty())
        velaLog(LogGeneral, 1, "Can't get view URL from dictionary: " + response.keys().join(", "));
    transfer(QUrl(*link), path, size);
}

void HYFileUploaderServiceVimeo::transfer(const QUrl& link, const QString& path, qint64 size) {
    const HttpRequest request{.url = link,
                              .method = "PATCH",
                              .headers = {{"Tus-Resumable", "1.0.0"},
                                          {"Upload-Offset", "0"},
                                          {"Content-Type", "application/offset+octet-stream"}},
                              .bodyFile = path,
                              .sizeLimit = largestAnswer};
    task_ = sendRequest(request, Queue::main(),
                        duringThisUpload([this, size](const Result<HttpAnswer>& answer) { didTransfer(answer, size); }),
                        duringThisUpload([this](qint64 done, qint64 total) {
                            if (total > 0) fractionCompleted = double(done) / double(total);
                        }));
}

void HYFileUploaderServiceVimeo::didTransfer(const Result<HttpAnswer>& answer, qint64 size) {
    if (!answer) return fail("Upload error: " + answer.error().localizedDescription(), answer.error());
    if (answer->status != 204)
        return fail(QStringLiteral("unknown responds: %1").arg(answer->status),
                    uploadError(transferFailed, QStringLiteral("Vimeo answered with status %1.").arg(answer->status)));
    velaLog(LogGeneral, 1, QStringLiteral("Upload chunk success."));
    const Error incomplete = uploadError(transferFailed, "Vimeo did not confirm the whole file.");
    bool isNumber = false;
    const qint64 offset = answer->headers.value("Upload-Offset").toLongLong(&isNumber);
    if (!isNumber) return fail("'Upload-Offset' header is missing.", incomplete);
    velaLog(LogGeneral, 1, QStringLiteral("Next 'Upload-Offset': %1").arg(offset));
    if (offset != size) return cancelUploadWithError(incomplete);
    velaLog(LogGeneral, 1, QStringLiteral("Upload successful!"));
    finishedUpload();
}

} // namespace vela
