#pragma once

#include "app/kinds/writers/uploader/HYFileUploaderService.h"
#include "platform/data/SealedTexts.h"
#include "platform/net/HttpClient.h"

namespace vela {

class NMAccount;

// Has Vimeo make a video, then sends the file to the address that it names.
class HYFileUploaderServiceVimeo : public HYFileUploaderService {
public:
    static inline const QString identifier = QStringLiteral("com.nemba.fileuploaderservice.vimeo");
    static inline const QString accountKey = QStringLiteral("vimeoAccountUUID");
    enum Listing { DefaultListing, Anybody, Unlisted, Nobody, Password };
    enum Download { DefaultDownload, DownloadAllowed, DownloadRefused };

    // Null while it is not among the user's accounts; its UUID is saved all the same.
    Ref<NMAccount> vimeoAccount() const;
    Property<QString> videoTitle{this, "videoTitle", ""}; // empty: the name of the file
    Property<QString> videoDescription{this, "videoDescription", "Video uploaded by velaCast"};
    Property<QString> videoPassword{this, "videoPassword", ""}; // sealed in the show
    Property<Error> missingPassword{this, "missingPassword"};   // why it could not be read
    Property<int> listingOption{this, "listingOption"}, downloadOption{this, "downloadOption"};
    Computed<bool> isPasswordFieldHidden{
        this, "isPasswordFieldHidden", {"listingOption"}, [this] { return listingOption() != Password; }};
    Property<QString> viewLink{this, "viewLink"}; // the page of the last video
    void openViewLinkInBrowser() const;
    void copyViewLinkToPasteboard() const;

    QString serviceTypeIdentifier() const override { return identifier; }
    bool isReady() const override { return bool(vimeoAccount()); }
    Reach reach() const override { return Reach::harmless(); }
    QString destination() const override { return accountUUID_; }
    QString summary() const override;
    Trouble missing() const override;
    const Fields& fields() const override;
    QVariantMap dictionaryRepresentation() const override;
    void restoreFromDictionaryRepresentation(const QVariantMap& dictionary) override;
    QVariantMap apiRepresentation() const override;
    void updateWithApiRepresentation(const QVariantMap& attributes) override;
    void openLockedSecrets() override;

protected:
    void setup() override;
    bool beginUpload(const Granted<QString>& path) override;
    void cancelUploadTask() override { task_.cancel(); }

private:
    void openPassword(const QString& sealed);
    QVariantMap creationParameters(const QString& path, qint64 size) const;
    void didCreate(const Result<HttpAnswer>& answer, const QString& path, qint64 size);
    void transfer(const QUrl& link, const QString& path, qint64 size);
    void didTransfer(const Result<HttpAnswer>& answer, qint64 size);
    void fail(const QString& logLine, const Error& error);

    Property<QString> accountUUID_{this, "accountUUID"};
    SealedTexts sealedPassword_;
    HttpTask task_;
    std::vector<Token> accountChanges_;
};

} // namespace vela
