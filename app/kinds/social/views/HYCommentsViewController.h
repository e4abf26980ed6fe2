#pragma once

#include "app/kinds/social/comments/CommentStore.h"
#include "platform/ui/ViewController.h"

namespace vela {

class CommentList;

// The comments of a show, all or the favourites, the newest first.
class HYCommentsViewController : public ViewController {
public:
    explicit HYCommentsViewController(Ref<CommentStore> store);

    enum FilterType { All, Favorites };
    Property<int> filterType{this, "filterType", All, &HYCommentsViewController::arrangeComments};
    Property<QString> summaryText{this, "summaryText"};

    // Puts it on air in place of the one that is; takes it off when it is that one.
    void switchLive(const Ref<HYComment>& comment);

protected:
    QWidget* loadView() override;

private:
    void commentsDidChange(const Change& change);
    void arrangeComments();
    bool admit(const Ref<HYComment>& comment);
    void updateSummary();
    void createSampleComments();

    const Ref<CommentStore> store_;
    QPointer<CommentList> list_;
    QWidget* emptyNote_ = nullptr;
    Token commentsObserver_, quotaObserver_;
    std::vector<Token> favoriteObservers_; // only while they are filtered
};

} // namespace vela
