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
void loadFacts(const QString& path, const QPointer<QLabel>& label) {
    static const auto& queue = *new Queue(QStringLiteral("recordings"));
    queue.async([path, label] {
        const auto& formats = HYMovieUtilities::sharedUtilities();
        QString facts = formats.displayValueForFileSize(QFileInfo(path).size());
        if (const auto asset = Asset::open(path); asset && (*asset)->duration().isNumeric())
            facts += ", " + formats.displayValueForDuration((*asset)->duration());
        Queue::main().async([label, facts] {
            if (label) label->setText(facts);
        });
    });
}

} // namespace

HYRecordingCellView::HYRecordingCellView(const QUrl& url) : buttons_(new QWidget) {
    setToolTip(url.toLocalFile());
    auto* name = new Label(url.fileName(), Font::Name);
    name->setElideMode(Qt::ElideMiddle);
    auto* facts = new Label({}, Font::Note, Tone::Secondary);
    facts->setObjectName("facts");
    loadFacts(url.toLocalFile(), facts);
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
