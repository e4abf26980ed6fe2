#pragma once

#include "app/kinds/social/comments/CommentStore.h"
#include "platform/ui/ViewController.h"

class QStackedWidget;
class QVBoxLayout;

namespace vela {

class HYCommentsViewController;
class Label;

// The content of the comments window: the page that fits the state of the show.
class HYCommentsTabViewController : public ViewController {
public:
    explicit HYCommentsTabViewController(Ref<CommentStore> store);

    enum Page { AddLayer, SelectComment, LiveComment };
    Page page() const;
    Property<bool> hasCommentsLayer{this, "hasCommentsLayer"};

protected:
    QWidget* loadView() override;
    void viewDidLoad() override;
    void viewWillAppear() override { choosePage(); }

private:
    QWidget* makeAddLayerPage();
    QWidget* makeLiveCommentPage();
    void choosePage();
    void choosePageSoon();
    void observeLayers();
    void showLiveComment();

    const Ref<CommentStore> store_;
    const Ref<HYCommentsViewController> selectCommentViewController_;
    QStackedWidget* pages_ = nullptr;
    QVBoxLayout* liveColumn_ = nullptr;
    Label* liveTitle_ = nullptr;
    QPointer<class HYCommentsTableCellView> liveCell_;
    std::vector<Token> tokens_, layerTokens_;
};

} // namespace vela
