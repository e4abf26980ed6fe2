#pragma once

#include "app/window/templates/HYShowSettingsDocumentSegment.h"
#include "app/window/templates/views/ShowRow.h"

namespace vela {

class Label;
class RemoteResourcesJob;

// The row of one template. That of a downloadable one has buttons that send `downloadButtonPressed:` and
// `cancelDownloadButtonPressed:` with the identifier of its package, and shows how far its download is.
class HYDocumentTemplateCollectionViewItem : public ShowRow {
public:
    static constexpr int rowHeight = 112;
    explicit HYDocumentTemplateCollectionViewItem(const HYShowSettingsDocumentSegment& segment);

    // Lets the user type over the title. `ended` gets the text on a later turn; after Escape it is the old one.
    void beginRenaming(std::function<void(const QString& name)> ended);

protected:
    void enterEvent(QEnterEvent*) override;
    void leaveEvent(QEvent*) override;

private:
    void showPackage(const Ref<NMRemoteResourcesPackage>& package);
    void showJob(const Ref<RemoteResourcesJob>& job);

    Label* const title_;
    QWidget* helpButton_ = nullptr;
    Token progressToken_;
};

} // namespace vela
