#include "app/window/templates/views/picker/HYDocumentTemplateCollectionViewItem.h"

#include "app/base/files/HYQuickLookManager.h"
#include "app/base/shell/help/HYHelpButton.h"
#include "app/base/shell/packages/NMRemoteResourcesController.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "platform/ui/TextField.h"

#include <QApplication>
#include <QProgressBar>

namespace vela {

namespace {

Button* packageButton(const QString& image, const QString& action, const QString& toolTip, const QString& identifier) {
    Button* button = symbolButton(image, action, toolTip);
    button->representedObject = identifier;
    return button;
}

} // namespace

HYDocumentTemplateCollectionViewItem::HYDocumentTemplateCollectionViewItem(const HYShowSettingsDocumentSegment& segment)
    : ShowRow({160, 90}), title_(new Label(segment.title(), Font::Name)) {
    constexpr int mostLines = 3;
    addLine(title_);
    if (!segment.documentDescription.isEmpty()) {
        QLabel* description = wrappingLabel(segment.documentDescription, Font::Text);
        description->setAlignment(Qt::AlignLeft | Qt::AlignTop);
        description->setMaximumHeight(mostLines * description->fontMetrics().lineSpacing());
        description->setToolTip(segment.documentDescription);
        addSecondaryLine(description);
    }
    if (!segment.helpUrl.isEmpty()) {
        helpButton_ = HYHelpButton::createWithHelpURL(QUrl(segment.helpUrl));
        QSizePolicy policy = helpButton_->sizePolicy();
        policy.setRetainSizeWhenHidden(true); // the text does not move under the pointer
        helpButton_->setSizePolicy(policy);
        addButton(helpButton_);
        helpButton_->hide();
    }
    if (segment.package)
        showPackage(segment.package);
    else
        setImage(HYQuickLookViewModel{"velaCastDocument", allTemplateCases}.fetchQuickLookDocumentRepresentationImage(
            segment.fileURL.toLocalFile(), [row = QPointer<ShowRow>(this)](const QIcon& late) {
                if (row) row->setImage(late);
            }));
}

void HYDocumentTemplateCollectionViewItem::showPackage(const Ref<NMRemoteResourcesPackage>& package) {
    auto& resources = NMRemoteResourcesController::shared();
    resources.thumbnailImage(package, [row = QPointer<ShowRow>(this)](const QImage& image, const Error&) {
        if (row && !image.isNull()) row->setImage(QPixmap::fromImage(image));
    });
    for (const auto& job : resources.jobs())
        if (job->package->identifier == package->identifier) return showJob(job);
    const bool isInstalled = resources.isInstalled(*package);
    addButton(packageButton(isInstalled ? "trash" : "icloud.and.arrow.down",
                            "downloadButtonPressed:", isInstalled ? "Delete" : "Download", package->identifier));
}

void HYDocumentTemplateCollectionViewItem::showJob(const Ref<RemoteResourcesJob>& job) {
    constexpr int steps = 1000;
    auto* bar = new QProgressBar;
    bar->setRange(0, steps);
    bar->setTextVisible(false);
    addLine(bar);
    addButton(packageButton("xmark.circle.fill", "cancelDownloadButtonPressed:", "Cancel", job->package->identifier));
    progressToken_ = job->observe("fractionCompleted", Initial, [bar, job = job.get()](const Change&) {
        bar->setValue(int(job->fractionCompleted() * steps));
    });
}

void HYDocumentTemplateCollectionViewItem::beginRenaming(std::function<void(const QString&)> ended) {
    auto* field = new TextField(this);
    field->setFont(title_->font());
    field->setText(title_->text());
    field->setGeometry(title_->geometry().adjusted(-5, -4, 0, 4));
    const auto end = [field, ended] {
        qApp->disconnect(field); // once
        field->deleteLater();
        Queue::main().async([ended, name = field->text()] { ended(name); });
    };
    connect(qApp, &QApplication::focusChanged, field, [field, end](QWidget* before) {
        if (before == field && field->isVisibleTo(field->window())) end(); // else the list was read anew
    });
    field->onCommand = [this, field, end](TextField::Command command) {
        if (command == TextField::Command::Escape) field->setText(title_->text());
        if (command != TextField::Command::Escape && command != TextField::Command::Return) return false;
        end();
        return true;
    };
    field->setVisible(true);
    field->setFocus();
    field->selectAll();
}

void HYDocumentTemplateCollectionViewItem::enterEvent(QEnterEvent*) {
    if (helpButton_) helpButton_->show();
}

void HYDocumentTemplateCollectionViewItem::leaveEvent(QEvent*) {
    if (helpButton_) helpButton_->hide();
}

} // namespace vela
