#include "app/kinds/writers/views/FileStatusViewController.h"

#include "app/base/files/HYMovieUtilities.h"
#include "app/base/uikit/controls/kit/FormRow.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/kinds/writers/files/FileOutputSettings.h"
#include "platform/data/Files.h"
#include "platform/ui/Button.h"

namespace vela {

void FileStatusViewController::addPath(FormRow& row) {
    URLView_ = new Label({}, Font::Note, Tone::Secondary);
    URLView_->setObjectName("URL");
    URLView_->setElideMode(Qt::ElideMiddle);
    URLView_->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    Button* reveal = symbolButton("Search", "openURL:", "Show in Files", FormRow::controlHeight);
    reveal->setBordered(true);
    row.add(URLView_).add(reveal);
}

void FileStatusViewController::showPath(const QUrl& url, const QString& without) {
    URLView_->setText(url.isEmpty() ? without : pathWithTilde(url.toLocalFile()));
}

QString FileStatusViewController::availableSpace(const FileOutputSettings& settings) {
    const int64_t bytes = settings.bytesAvailableOnVolume;
    return bytes < 0 ? QStringLiteral("unknown") : HYMovieUtilities::sharedUtilities().displayValueForFileSize(bytes);
}

} // namespace vela
