#include "app/kinds/writers/views/HYRecordingCellView.h"

#include "app/base/files/HYMovieUtilities.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "platform/media/Asset.h"
#include "platform/threads/Queue.h"
#include "platform/ui/Button.h"

#include <QBoxLayout>
#include <QFileInfo>

namespace vela {

namespace {

// The disk may be slow, or a network's.
void loadFacts(const QStringList& paths, const QPointer<QLabel>& label) {
    static const auto& queue = *new Queue(QStringLiteral("recordings"));
    queue.async([paths, label] {
        const auto& formats = HYMovieUtilities::sharedUtilities();
        qint64 bytes = 0;
        MediaTime duration = MediaTime::zero();
        for (const QString& path : paths) {
            bytes += QFileInfo(path).size();
            if (const auto asset = Asset::open(path); asset && (*asset)->duration().isNumeric())
                duration = duration + (*asset)->duration();
        }
        QString facts = formats.displayValueForFileSize(bytes);
        if (duration > MediaTime::zero()) facts += ", " + formats.displayValueForDuration(duration);
        if (paths.size() > 1) facts += QStringLiteral(", in %1 files").arg(paths.size());
        Queue::main().async([label, facts] {
            if (label) label->setText(facts);
        });
    });
}

} // namespace

HYRecordingCellView::HYRecordingCellView(const QList<QUrl>& files) : buttons_(new QWidget) {
    const QUrl& url = files.last();
    QStringList paths;
    for (const QUrl& file : files) paths.append(file.toLocalFile());
    setToolTip(paths.join('\n'));
    auto* name = new Label(url.fileName(), Font::Name);
    name->setElideMode(Qt::ElideMiddle);
    auto* facts = new Label({}, Font::Note, Tone::Secondary);
    facts->setObjectName("facts");
    loadFacts(paths, facts);
    auto* texts = new QVBoxLayout;
    texts->setSpacing(1);
    texts->addWidget(name);
    texts->addWidget(facts);

    auto* buttons = new QHBoxLayout(buttons_);
    buttons->setContentsMargins(0, 0, 0, 0);
    for (Button* button :
         {symbolButton("Search", "showInFinder:", "Show in Files"), symbolButton("trash", "delete:", "Remove")}) {
        button->representedObject = url;
        buttons->addWidget(button);
    }
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(10, 6, 10, 6);
    row->addLayout(texts, 1);
    row->addWidget(buttons_);
    buttons_->hide();
}

} // namespace vela
