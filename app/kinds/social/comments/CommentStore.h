#pragma once

#include "app/core/show/ShowAttachment.h"
#include "app/kinds/social/comments/HYComment.h"
#include "platform/threads/Queue.h"

#include <QRandomGenerator>

namespace vela {

class HYVideoLayer;

// The comments of one show, `show.attachment<CommentStore>()`. It hands the latest and the one that is live to the
// show's compositions, and to those of no other show. Compositions get new ones together, and the next only when these
// could be read; what is taken out goes at once. Comments are not saved. Changed on the main thread.
class CommentStore : public ShowAttachment {
public:
    using ShowAttachment::ShowAttachment;
    void takeOver(ShowAttachment& before) override;
    void cleanup() override;

    // The one that came last is first; no two are equal. Both are only read.
    ListProperty<Ref<HYComment>> comments{this, "comments"};
    Property<Ref<HYComment>> liveComment{this, "liveComment"};

    // From any thread.
    void addComments(const QList<Ref<HYComment>>& received);
    // Takes comments out of the list, and off the air. From any thread.
    void removeComments(std::function<bool(const HYComment&)> which);
    // Puts a comment on air in place of the one that is; null takes that one off.
    void switchLive(const Ref<HYComment>& comment);
    // Null when there is none.
    Ref<HYComment> commentEqualTo(const HYComment& comment) const;

    // The layer that lists the latest comments, and the one that shows the live one.
    bool hasCommentsLayer() const;
    bool hasSingleCommentLayer() const;
    bool isSingleCommentLayerLive() const;
    // On top, and live; undoable.
    void insertCommentsLayer();
    void insertSingleCommentLayer();

protected:
    void setup() override;

private:
    void addComment(const Ref<HYComment>& comment);
    void tellOfNewComments();
    void tellLayers(const QString& event, const QList<Ref<HYComment>>& comments) const;
    // Both write the value of that input, for the live comment or the latest ones, wherever it is.
    void feedShow(const QString& inputKey) const;
    void feedLayers(const QList<Ref<HYVideoLayer>>& layers, const QString& inputKey) const;
    QVariant valueFor(const QString& inputKey) const;
    bool hasLayer(const QString& compositionIdentifier) const;
    void insertLayer(const QString& compositionIdentifier);

    QMultiHash<size_t, Ref<HYComment>> commentsByHash_;
    QList<Ref<HYComment>> untold_;               // of which the compositions have still to hear
    double toldAt_ = -INFINITY;                  // in the host's seconds
    QHash<const HYComment*, double> receivedAt_; // of those that the compositions have got, in seconds since 2001
    double lastReceived_ = 0;
    int session_ = QRandomGenerator::global()->bounded(1, INT_MAX);
    qsizetype total_ = 0; // that the compositions have got, also what was taken out since
    Timer nextTelling_;
    Token layersObservation_;
};

} // namespace vela
