#pragma once

#include "app/core/show/ShowAttachment.h"
#include "app/kinds/social/comments/HYComment.h"

namespace vela {

class HYVideoLayer;

// The comments of one show, `show.attachment<CommentStore>()`. It takes those that are announced, and hands them and
// the one that is live to the show's compositions. They are not saved. Changed on the main thread.
class CommentStore : public ShowAttachment {
public:
    using ShowAttachment::ShowAttachment;
    void cleanup() override;

    // The one that came last is first; no two are equal. Both are only read.
    ListProperty<Ref<HYComment>> comments{this, "comments"};
    Property<Ref<HYComment>> liveComment{this, "liveComment"};

    // For this show alone. From any thread.
    void addComments(const QList<Ref<HYComment>>& received);
    void removeObjectFromCommentsAtIndex(int index);
    // Null when there is none.
    Ref<HYComment> commentEqualTo(const HYComment& comment) const;

    // The layer that lists the latest comments, and the one that shows the live one.
    bool hasCommentsLayer() const;
    bool hasSingleCommentLayer() const;
    // On top, and live; undoable.
    void insertCommentsLayer();
    void insertSingleCommentLayer();

protected:
    void setup() override;

private:
    void newComments(const QVariant& received);
    void addComment(const Ref<HYComment>& comment);
    void liveCommentDidChange(const Ref<HYComment>& comment);
    void assignLiveComment(const QList<Ref<HYVideoLayer>>& layers) const;
    bool hasLayer(const QString& compositionIdentifier) const;
    void insertLayer(const QString& compositionIdentifier);

    QMultiHash<size_t, Ref<HYComment>> commentsByHash_;
    std::vector<Token> tokens_;
};

} // namespace vela
