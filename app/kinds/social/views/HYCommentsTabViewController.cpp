#include "app/kinds/social/views/HYCommentsTabViewController.h"

#include "app/base/uikit/controls/kit/Form.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/show/Show.h"
#include "app/kinds/social/views/HYCommentsTableCellView.h"
#include "app/kinds/social/views/HYCommentsViewController.h"
#include "app/kinds/social/views/HYCommentsWindowController.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/ListController.h"
#include "platform/threads/Queue.h"

#include <QStackedWidget>
#include <QVBoxLayout>

namespace vela {

static QVBoxLayout* tightColumn(QWidget* view) {
    auto* column = new QVBoxLayout(view);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    return column;
}

HYCommentsTabViewController::HYCommentsTabViewController(Ref<CommentStore> store)
    : store_(std::move(store)), selectCommentViewController_(make<HYCommentsViewController>(store_)) {
    addAction("insertCommentsLayerClicked:", [this](const ActionSender&) { store_->insertCommentsLayer(); });
    addAction("insertSingleCommentLayerClicked:", [this](const ActionSender&) { store_->insertSingleCommentLayer(); });
}

QWidget* HYCommentsTabViewController::loadView() {
    addChild(selectCommentViewController_);
    pages_ = new QStackedWidget;
    for (QWidget* each : {makeAddLayerPage(), selectCommentViewController_->view(), makeLiveCommentPage()})
        pages_->addWidget(each);

    Form accessory(this);
    accessory.bindTo(refOf(&UserDefaults::standard()))
        .wide(new QWidget)
        .addCheck("Float on top", HYUserDefaultsCommentWindowFloatingMode);
    auto* view = new QWidget;
    QVBoxLayout* column = tightColumn(view);
    column->addWidget(accessory.view());
    column->addWidget(pages_, 1);
    return view;
}

QWidget* HYCommentsTabViewController::makeAddLayerPage() {
    Form form(this);
    form.bindTo(refOf(this));
    form.section("One comment at a time");
    form.wide(wrappingLabel("Read what your viewers write, and choose which comment goes on air."));
    form.wide(new QWidget).addButton("Add Single Comment Layer", "insertSingleCommentLayerClicked:");
    form.gap();
    form.section("All comments");
    form.wide(wrappingLabel("Every comment goes on air as it arrives."));
    form.wide(new QWidget)
        .addButton("Add Comments List Layer", "insertCommentsLayerClicked:")
        .enabledIf("!hasCommentsLayer");
    form.wide(wrappingLabel("This show has one already, among its layers.")).shownIf("hasCommentsLayer");
    auto* page = new QWidget;
    QVBoxLayout* column = tightColumn(page);
    column->addWidget(form.view());
    column->addStretch(1);
    return page;
}

QWidget* HYCommentsTabViewController::makeLiveCommentPage() {
    auto* page = new QWidget;
    liveColumn_ = tightColumn(page);
    auto* head = new HeaderStrip;
    liveTitle_ = head->titleLabel();
    liveColumn_->addWidget(head);
    liveColumn_->addWidget(emptyListNote("Switch it off to choose another comment."));
    liveColumn_->addStretch(1);
    return page;
}

void HYCommentsTabViewController::viewDidLoad() {
    tokens_.push_back(store_->observe(this, "liveComment", [this](const Change&) { choosePageSoon(); }));
    if (const auto show = store_->show())
        tokens_.push_back(show->layers->layersController->observe(this, "arrangedObjects",
                                                                  [this](const Change&) { choosePageSoon(); }));
    choosePage();
}

void HYCommentsTabViewController::observeLayers() {
    layerTokens_.clear();
    const auto show = store_->show();
    for (const auto& layer : show ? show->layers->layers() : QList<Ref<HYVideoLayer>>())
        layerTokens_.push_back(layer->liveState.observe(this, [this](HYLiveState) { choosePageSoon(); }));
}

void HYCommentsTabViewController::choosePageSoon() {
    Queue::main().async([weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->choosePage();
    });
}

auto HYCommentsTabViewController::page() const -> Page {
    return Page(pages_->currentIndex());
}

void HYCommentsTabViewController::choosePage() {
    if (!isViewLoaded()) return;
    observeLayers();
    hasCommentsLayer = store_->hasCommentsLayer();
    showLiveComment();
    liveTitle_->setText(store_->isSingleCommentLayerLive() ? "On Air" : "Chosen, but its layer is off");
    pages_->setCurrentIndex(!store_->hasSingleCommentLayer() ? AddLayer : liveCell_ ? LiveComment : SelectComment);
}

void HYCommentsTabViewController::showLiveComment() {
    const Ref<HYComment> live = store_->liveComment;
    if (liveCell_ && liveCell_->comment == live) return;
    if (liveCell_) deleteWidget(std::exchange(liveCell_, nullptr));
    if (!live) return;
    liveCell_ = new HYCommentsTableCellView(live, [list = weakOf(selectCommentViewController_.get())](const auto&) {
        if (const auto controller = list.lock()) controller->switchLive(nullptr);
    });
    liveColumn_->insertWidget(1, liveCell_);
}

} // namespace vela
