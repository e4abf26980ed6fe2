#include "app/window/editors/inputs/HYParameterFilePathViewController.h"

#include "app/base/files/HYFileRepository.h"
#include "app/base/uikit/controls/kit/FormRow.h"
#include "app/core/rendering/compositions/HYProtocolRenderer.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/show/Show.h"
#include "app/window/editors/inputs/StayAlive.h"
#include "platform/data/FileLooks.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Queue.h"
#include "platform/ui/Desktop.h"
#include "platform/ui/FilePanels.h"
#include "platform/ui/PopUpButton.h"

#include <QDir>

namespace vela {

static const QString lastFolderKey = QStringLiteral("ParameterViewFileChooserDirectoryLocation");

QWidget* HYParameterFilePathViewController::loadView() {
    parameterButton_ = new PopUpButton;
    parameterButton_->setObjectName(key());
    parameterButton_->setIconSize({14, 14});
    parameterButton_->addItem({}, {}, CurrentFile);
    parameterButton_->addItem(takesFile() ? "Choose File..." : "Choose Folder...", {}, Choose);
    parameterButton_->addItem("Reveal in Files", {}, Reveal);
    parameterButton_->setAction("changeParameter:", this);
    addAction("changeParameter:", [this](const ActionSender& sender) {
        const Token alive = stayAlive(refOf(this));
        parameterButton_->setCurrentIndex(CurrentFile);
        if (!renderer()) return;
        if (sender.tag == Reveal) return reveal();
        if (sender.tag == Choose || path().isEmpty()) choose();
    });
    const auto refresh = [this](auto&) {
        if (renderer()) rendererDidChange();
    };
    tokens_.push_back(NotificationCenter::shared().observe(this, HYProtocolRendererFileReferenceDidChangeNotification,
                                                           renderer().get(), refresh, Queue::main()));
    tokens_.push_back(renderer()->observe(this, keyPathFor(key()), Initial, refresh));
    return &makeRow()->add(parameterButton_);
}

bool HYParameterFilePathViewController::takesFile() const {
    return key().endsWith(HYProtocolSuffixTypeFilePath);
}

QString HYParameterFilePathViewController::path() const {
    return renderer()->valueForInputKey(key()).toString();
}

void HYParameterFilePathViewController::rendererDidChange() {
    const auto file = takesFile() ? renderer()->fileReferenceForInputKey(key()) : nullptr;
    const QString folder = takesFile() ? QString() : path();
    const QString name = file ? file->filename() : folder.isEmpty() ? QString() : QDir(folder).dirName();
    parameterButton_->setItemText(CurrentFile, name.isEmpty() ? QStringLiteral("Choose...") : name);
    parameterButton_->setItemIcon(CurrentFile, file ? iconForFile(path()) : QIcon());
    parameterButton_->setItemEnabled(Reveal, !path().isEmpty());
    parameterButton_->setToolTip(folder);
}

void HYParameterFilePathViewController::choose() {
    OpenPanel panel;
    panel.prompt = QStringLiteral("Choose");
    panel.canChooseFiles = takesFile();
    panel.canChooseDirectories = !takesFile();
    panel.folder = UserDefaults::standard().stringValue(lastFolderKey);
    const auto file = renderer()->fileReferenceForInputKey(key());
    if (const QString origin = QFileInfo(file ? file->originalURL().toLocalFile() : path()).path();
        QDir::isAbsolutePath(origin) && presenceOfFile(origin) == FilePresence::There)
        panel.folder = origin;

    panel.begin(view()->window(), [weak = weakOf(this)](const QStringList& chosen) {
        const auto self = weak.lock();
        if (self && !chosen.isEmpty()) self->take(chosen.first());
    });
}

void HYParameterFilePathViewController::take(const QString& chosen) {
    const auto edited = renderer();
    const auto show = input().document.lock();
    if (!edited || !show) return;
    UserDefaults::standard().setValue(lastFolderKey, QFileInfo(chosen).path());
    const auto copied = [&] {
        return show->fileRepository->addFileReferenceWithFileURL(QUrl::fromLocalFile(chosen),
                                                                 HYFileReferenceModeCopiedIntoDocument);
    };
    edited->setInput({.value = chosen, .file = takesFile() ? copied() : nullptr}, key());
    rendererDidChange();
}

// The path comes from a show, so a file is pointed at and never opened.
void HYParameterFilePathViewController::reveal() const {
    const auto look = [path = path()] { return QFileInfo(path).isDir(); };
    const bool isFolder = !takesFile() && lookAtFile(path(), briefPatience, look).value_or(false);
    if (!(isFolder ? openFile(path()) : revealFiles({path()}))) beep();
}

} // namespace vela
