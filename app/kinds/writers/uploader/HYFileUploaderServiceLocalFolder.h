#pragma once

#include "app/kinds/writers/files/FolderState.h"
#include "app/kinds/writers/uploader/HYFileUploaderService.h"

namespace vela {

// Copies or moves the file into a folder. Nothing there is overwritten, and the file leaves its place only when its
// copy is on the disk.
class HYFileUploaderServiceLocalFolder : public HYFileUploaderService {
public:
    static inline const QString identifier = QStringLiteral("com.nemba.fileuploaderservice.localfolder");

    Property<QString> folderPath{this, "folderPath"}; // may begin with "~"
    Property<bool> copyFile{this, "copyFile"};

    QString serviceTypeIdentifier() const override { return identifier; }
    bool isReady() const override;
    bool isSetUp() const override { return !folderPath().isEmpty(); }
    void findDestination(const std::function<void(const Error&)>& then) const override;
    QString summary() const override;
    Trouble missing() const override;
    Reach reach() const override { return sendingTo(folderPath); }
    const Fields& fields() const override;
    void showFolderInFinder() const;

protected:
    void setup() override;
    bool beginUpload(const Granted<QString>& path) override;
    void cancelUploadTask() override {} // the copy sees that its upload is over

private:
    void followFolder();
    void didCopy(const QString& path, const QString& target);

    Property<Ref<FolderState>> folder_{this, "folder"};
    Token folderToken_, looksToken_;
};

} // namespace vela
