#include "app/window/templates/views/recents/HYRecentDocumentViewController.h"

#include "app/base/files/HYQuickLookManager.h"
#include "app/base/shell/errors/HYErrorController.h"
#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/DefaultButton.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/tables/HYTableView.h"
#include "app/base/uikit/controls/views/HYThemeView.h"
#include "app/core/document/HYDocumentController.h"
#include "app/core/document/RecentShows.h"
#include "app/core/document/ShowPackage.h"
#include "app/window/templates/TemplateFiles.h"
#include "app/window/templates/views/ShowRow.h"
#include "platform/data/FileLooks.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Log.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Desktop.h"

#include <QDateTime>
#include <QFileInfo>
#include <QHBoxLayout>
#include <QPointer>

namespace vela {

namespace {

struct RecentDocument : Object {
    explicit RecentDocument(const QUrl& url) : url(url) {}
    const QUrl url;
    Property<QString> name{this, "name", ShowPackage(url.toLocalFile()).name()};
};

QUrl urlOf(const Ref<Object>& item) {
    return static_cast<const RecentDocument&>(*item).url;
}

// Of the file that opening reads: that of the folder changes only when somebody lists it.
QString lastOpenedDate(const ShowPackage& package) {
    const QDateTime date = QFileInfo(package.documentPath()).lastRead();
    const QLocale locale;
    const QString time = locale.timeFormat(QLocale::ShortFormat).remove(":ss"); // that of "C" has seconds
    if (date.isValid()) return locale.toString(date.date()) + " at " + locale.toString(date.time(), time);
    logMessage("lastOpenedDate() Error: " + posixError(ENOENT, package.documentPath()).localizedDescription());
    return {};
}

class HYRecentDocumentView : public ShowRow {
public:
    explicit HYRecentDocumentView(const ShowPackage& package) : ShowRow({112, 63}), opened_(new Label("", Font::Note)) {
        auto* path = new Label(package.path(), Font::Note);
        path->setElideMode(Qt::ElideMiddle);
        addLine(new Label(package.name(), Font::Name));
        addSecondaryLine(opened_);
        addSecondaryLine(path);

        // Reading ten pictures takes a while on any disk.
        Queue::global(Queue::Quality::UserInitiated).async([package, row = QPointer(this)] {
            const auto look = [package] { return Facts{picture.readImage(package.path()), lastOpenedDate(package)}; };
            const auto show = [row](const Facts& facts) {
                if (row) row->showFacts(facts);
            };
            const auto facts = lookAtFile(package.path(), briefPatience, look, show);
            Queue::main().async([row, show, facts] {
                if (facts) return show(*facts);
                if (row && row->opened_->text().isEmpty()) row->opened_->setText("Its disk doesn't answer.");
            });
        });
    }

private:
    struct Facts {
        QImage image;
        QString opened;
    };
    void showFacts(const Facts& facts) {
        setImage(picture.iconOf(facts.image));
        opened_->setText(facts.opened);
    }

    inline static const HYQuickLookViewModel picture{"velaCastDocument", allRecentCases};
    Label* const opened_;
};

} // namespace

HYRecentDocumentViewController::HYRecentDocumentViewController() = default;

HYRecentDocumentViewController::~HYRecentDocumentViewController() = default;

QWidget* HYRecentDocumentViewController::loadView() {
    addAction("openDocumentButtonClicked:", [this](auto&) { openSelectedDocument(); });
    addAction("createNewDocumentButtonClicked:",
              [](auto&) { NotificationCenter::shared().post(ForcedTemplateSelectionDidChange); });

    auto* view = new HYThemeView(HYTheme::sharedTheme().windowContentBackgroundColor);
    auto* column = new QVBoxLayout(view);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->addWidget(list_ = makeShowList(this), 1);
    column->addWidget(makeButtons());
    QObject::connect(list_, &OutlineView::activated, view, [this] { openSelectedDocument(); });
    QObject::connect(list_, &OutlineView::selectionChanged, view, [this] {
        const int row = list_->selectedRows().value(0, -1);
        openDocumentButton_->setEnabled(row >= 0);
        list_->scrollToRow(row);
    });

    loadRecentDocuments();
    recentDocumentsDidChangeObserver_ = NotificationCenter::shared().observe(
        this, HYDocumentControllerRecentDocumentsDidChangeNotification, nullptr,
        [this](Notification&) { loadRecentDocuments(); }, dispatch_async_to_main_if_needed);
    return view;
}

QWidget* HYRecentDocumentViewController::makeButtons() {
    auto* bar = new HYThemeView(HYTheme::sharedTheme().windowFrameBackgroundColor);
    auto* row = new QHBoxLayout(bar);
    row->setContentsMargins(ShowRow::margin, ShowRow::margin, ShowRow::margin, ShowRow::margin);
    row->setSpacing(8);
    row->addStretch();
    openDocumentButton_ = defaultButton("Open", "openDocumentButtonClicked:");
    openDocumentButton_->setEnabled(false);
    for (Button* button : {new Button("New Show…", "createNewDocumentButtonClicked:"), openDocumentButton_}) {
        button->setFixedSize(ShowRow::buttonWidth, ShowRow::buttonHeight);
        row->addWidget(button);
    }
    return bar;
}

void HYRecentDocumentViewController::loadRecentDocuments() {
    recentDocuments_.clear();
    for (const QUrl& url : RecentShows::urls())
        if (!url.path().endsWith('.' + TemplateExtension)) recentDocuments_ += make<RecentDocument>(url);
    list_->reloadData();
}

void HYRecentDocumentViewController::openSelectedDocument() {
    const auto item = list_->selectedItems().value(0);
    if (!item) return;
    HYDocumentController::sharedDocumentController().openDocumentWithContentsOfURL(
        urlOf(item), true, [self = refOf(this)](const Ref<HYDocument>& document, bool wasOpen, const Error& error) {
            if (document && wasOpen) self->view()->window()->close(); // for a new one it goes by itself
            if (error)
                HYErrorController::sharedErrorController().displayError(error, {},
                                                                        [self] { return self->view()->window(); });
        });
}

QList<Ref<Object>> HYRecentDocumentViewController::childrenOf(const Ref<Object>& item) {
    return item ? QList<Ref<Object>>() : recentDocuments_;
}

QWidget* HYRecentDocumentViewController::viewFor(const Ref<Object>& item, OutlineView& outline) {
    auto* row = new HYRecentDocumentView(ShowPackage(urlOf(item).toLocalFile()));
    row->setSelected(outline.selectedItems().contains(item));
    return row;
}

Menu* HYRecentDocumentViewController::contextMenu(OutlineView& outline) {
    const auto item = outline.itemAt(outline.clickedRow());
    if (!item) return nullptr;
    menu_ = makeFileMenu(1, [path = urlOf(item).toLocalFile()](HYFileAction) { revealFiles({path}); });
    return menu_.get();
}

} // namespace vela
