#include "app/base/shell/help/GuideWindow.h"

#include "app/base/shell/windows/SharedWindows.h"
#include "platform/data/Bundle.h"
#include "platform/ui/Desktop.h"

#include <QImage>
#include <QRegularExpression>
#include <QScreen>
#include <QTextBlock>
#include <QTextBrowser>
#include <QTextFrame>
#include <QTextList>

namespace vela {

namespace {

constexpr int margin = 20;

// As web sites name the headings of Markdown.
QString anchorOf(const QString& heading) {
    static const QRegularExpression others(QStringLiteral("[^\\w -]"), QRegularExpression::UseUnicodePropertiesOption);
    return heading.toLower().remove(others).replace(u' ', u'-');
}

// Pages of Markdown, with pictures as wide as the window at most.
class GuideView : public QTextBrowser {
public:
    GuideView() {
        setOpenLinks(false);
        setFrameShape(QFrame::NoFrame);
        document()->setDocumentMargin(margin);
        connect(this, &QTextBrowser::sourceChanged, this, &GuideView::arrange);
        connect(this, &QTextBrowser::anchorClicked, this, [this](const QUrl& link) {
            const QUrl page = source().resolved(link);
            page.isLocalFile() ? setSource(page) : void(openURL(page));
        });
    }

    // Pages of Markdown come without room between their paragraphs, and links don't find their headings.
    void arrange(const QUrl& page) {
        for (QTextBlock block = document()->begin(); block.isValid(); block = block.next()) {
            QTextBlockFormat format = block.blockFormat();
            format.setTopMargin(format.headingLevel() > 1 ? margin : 0);
            format.setBottomMargin(block.textList() ? 4 : 10);
            QTextCursor cursor(block);
            cursor.setBlockFormat(format);
            if (!format.headingLevel()) continue;
            QTextCharFormat heading;
            heading.setAnchor(true);
            heading.setAnchorNames({anchorOf(block.text())});
            cursor.movePosition(QTextCursor::EndOfBlock, QTextCursor::KeepAnchor);
            cursor.mergeCharFormat(heading);
        }
        // Also the last heading can come to the top of the window.
        QTextFrameFormat frame = document()->rootFrame()->frameFormat();
        frame.setBottomMargin(viewport()->height() - 5 * margin);
        document()->rootFrame()->setFrameFormat(frame);
        moveCursor(QTextCursor::Start);
        scrollToAnchor(page.fragment());
    }

protected:
    QVariant loadResource(int type, const QUrl& name) override {
        const QVariant resource = QTextBrowser::loadResource(type, name);
        if (type != QTextDocument::ImageResource) return resource;
        const auto picture = QImage::fromData(resource.toByteArray());
        const int room = width() - 3 * margin;
        return picture.width() > room ? picture.scaledToWidth(room, Qt::SmoothTransformation) : picture;
    }
};

} // namespace

GuideWindow& GuideWindow::shared() {
    static auto& controller = *new Ref<GuideWindow>(make<GuideWindow>());
    return *controller;
}

QWidget* GuideWindow::loadWindow() {
    auto* guide = new GuideView;
    guide->setWindowTitle(QStringLiteral("velaCast Help"));
    guide->resize(820, 760);
    return guide;
}

void GuideWindow::showGuide(const QString& page) {
    showWindowOf(*this); // only what is shown can be scrolled to a heading
    static_cast<QTextBrowser*>(window())->setSource(
        QUrl::fromLocalFile(Bundle::main().path() + QStringLiteral("/Guide/")).resolved(QUrl(page)));
}

} // namespace vela
