#include "app/kinds/social/comments/CommentStore.h"

#include "app/core/engines/HYProgramRenderingEngine.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/layers/templates/HYLayerTemplateRepository.h"
#include "app/core/rendering/compositions/HYFilter.h"
#include "app/core/rendering/compositions/LatestComments.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/show/Show.h"
#include "app/core/sources/HYSource.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"
#include "platform/threads/MainThread.h"
#include "platform/threads/ThreadChecks.h"

#include <source_location>

namespace vela {

namespace {

const bool added = addShowAttachment<CommentStore>();

// An event like HYProtocolEventCommentsReceivedEventID, for comments that the platform has taken back.
const QString CommentsRemovedEventID = QStringLiteral("com.nemba.velacast.comments.removed");
constexpr double readingTime = 3.5; // s; in the first and last of them a list moves
constexpr int mostListed = 24;

const QString ListLayer = QStringLiteral("com.nemba.velacast.layer.comments");
const QString SingleLayer = QStringLiteral("com.nemba.marbeck.layer.comment");

// A busy chat would drown everything else, so these are traces.
void trace(const char* method, const QString& text, std::source_location place = std::source_location::current()) {
    velaLog(LogMiscellaneous, 4,
            QStringLiteral("\nCOMMENTS\nMETHOD %1:%2\n\t%3\n").arg(method, QString::number(place.line()), text));
}

void feed(HYProtocolRenderer& renderer, const QString& key, const QVariant& value) {
    if (renderer.inputKeys().contains(key)) renderer.setValue(value, key);
}

} // namespace

void CommentStore::setup() {
    layersObservation_ = NotificationCenter::shared().observe(
        this, HYDocumentDidAddLayersNotification, show().get(),
        [this](Notification& heard) {
            const auto layers = fromVariant<QList<Ref<HYVideoLayer>>>(heard.userInfo.value(HYDocumentLayerUserInfoKey));
            if (!layers) return;
            for (const QString& key : {HYProtocolInputLiveComment, HYProtocolInputLatestComments})
                feedLayers(*layers, key);
        },
        dispatch_async_to_main_if_needed);
}

// With their stars. Compositions know them, so none is new.
void CommentStore::takeOver(ShowAttachment& before) {
    const auto& former = static_cast<const CommentStore&>(before);
    const auto own = comments();
    comments = former.comments();
    commentsByHash_ = former.commentsByHash_;
    untold_ = former.untold_;
    toldAt_ = former.toldAt_;
    receivedAt_ = former.receivedAt_;
    lastReceived_ = former.lastReceived_;
    session_ = former.session_; // what was cleared stays away
    total_ = former.total_;
    feedShow(HYProtocolInputLatestComments);
    switchLive(former.liveComment());
    addComments({own.rbegin(), own.rend()});
}

void CommentStore::cleanup() {
    layersObservation_.reset();
    untold_.clear();
    liveComment = nullptr;
}

void CommentStore::addComments(const QList<Ref<HYComment>>& received) {
    dispatch_async_to_main_if_needed([self = refOf(this), received] {
        trace("addComments", QStringLiteral("comments = %1").arg(received.size()));
        for (const auto& comment : received) self->addComment(comment);
        self->tellOfNewComments();
    });
}

void CommentStore::addComment(const Ref<HYComment>& comment) {
    if (!comment) return trace(__func__, "This should never happen");
    trace(__func__, "Possible duplicate comment\n\tRaw comment text = " + comment->comment().simplified());
    const auto document = show();
    if (!document || commentEqualTo(*comment)) return;
    commentsByHash_.insert(comment->hash(), comment);
    comments.insert(0, comment);
    untold_.append(comment);
    NotificationCenter::shared().post(HYNewCommentsApprovedNotification, document.get(),
                                      {{HYNewCommentsUserInfoKey, toVariant(QList<Ref<HYComment>>{comment})}});
}

void CommentStore::removeComments(std::function<bool(const HYComment&)> which) {
    dispatch_async_to_main_if_needed([self = refOf(this), which = std::move(which)] {
        const auto known = self->comments();
        for (qsizetype index = known.size() - 1; index >= 0; --index) {
            const auto& comment = known[index];
            if (!which(*comment)) continue;
            if (comment == self->liveComment()) self->switchLive(nullptr);
            self->commentsByHash_.remove(comment->hash(), comment);
            self->untold_.removeOne(comment);
            self->receivedAt_.remove(comment.get());
            self->comments.removeAt(index);
            self->tellLayers(CommentsRemovedEventID, {comment});
        }
        self->feedShow(HYProtocolInputLatestComments);
    });
}

void CommentStore::tellOfNewComments() {
    if (untold_.isEmpty()) return;
    const double rest = toldAt_ + readingTime - hostSeconds();
    if (rest > 0) {
        nextTelling_ = Timer::once(Queue::main(), Seconds(rest), [weak = weakOf(this)] {
            if (const auto self = weak.lock()) self->tellOfNewComments();
        });
        return;
    }
    toldAt_ = hostSeconds();
    for (const auto& comment : std::as_const(untold_)) {
        lastReceived_ = std::max(lastReceived_ + 0.001, secondsSince2001(QDateTime::currentDateTimeUtc()));
        receivedAt_.insert(comment.get(), lastReceived_);
    }
    total_ += untold_.size();
    feedShow(HYProtocolInputLatestComments);
    tellLayers(HYProtocolEventCommentsReceivedEventID, std::exchange(untold_, {}));
}

void CommentStore::tellLayers(const QString& event, const QList<Ref<HYComment>>& comments) const {
    QVariantList told;
    for (const auto& comment : comments) told.append(comment->dictionaryRepresentation());
    const auto document = show();
    if (const auto engine = document ? document->programRenderingEngine : nullptr)
        engine->storeEvent(event, {{HYProtocolEventCommentDictionary, told}});
}

Ref<HYComment> CommentStore::commentEqualTo(const HYComment& comment) const {
    for (const auto& known : commentsByHash_.values(comment.hash()))
        if (known.get() == &comment || known->isEqual(comment)) return known;
    return nullptr;
}

// No frame may fall between two comments, so the layers get the next in place of the one before.
void CommentStore::switchLive(const Ref<HYComment>& comment) {
    requireMainThread();
    if (const Ref<HYComment> before = liveComment) before->isLive = false;
    if (comment) comment->isLive = true;
    liveComment = comment;
    feedShow(HYProtocolInputLiveComment);
}

QVariant CommentStore::valueFor(const QString& inputKey) const {
    if (inputKey == HYProtocolInputLiveComment)
        return liveComment() ? liveComment()->dictionaryRepresentation() : QVariant();
    QVariantList latest;
    for (const auto& comment : comments()) {
        const auto received = receivedAt_.find(comment.get());
        if (received == receivedAt_.end()) continue; // its turn has still to come
        QVariantMap entry = comment->dictionaryRepresentation();
        entry["Received"] = *received;
        latest.prepend(entry);
        if (latest.size() == mostListed) break;
    }
    return QVariantMap{{"Latest", latest}, {"Total", total_}, {"Session", session_}};
}

void CommentStore::feedShow(const QString& inputKey) const {
    const auto document = show();
    if (!document) return;
    if (document->layers) feedLayers(document->layers->layers(), inputKey);
    if (!document->sourceRepository) return;
    const QVariant value = valueFor(inputKey);
    for (const auto& source : document->sourceRepository->sources()) {
        if (const auto composition = source->composition()) feed(*composition, inputKey, value);
        for (const auto& filter : source->filters()) feed(*filter, inputKey, value);
    }
}

// The variants get both from their layer, and are named after the live one.
void CommentStore::feedLayers(const QList<Ref<HYVideoLayer>>& layers, const QString& inputKey) const {
    for (const auto& layer : layers) {
        if (!layer->inputKeys().contains(inputKey)) continue;
        feed(*layer, inputKey, valueFor(inputKey));
        const auto stack = layer->stack();
        if (stack && inputKey == HYProtocolInputLiveComment) stack->renderSettingsOnce(layer->settings());
    }
}

bool CommentStore::hasLayer(const QString& compositionIdentifier) const {
    const auto document = show();
    return document && std::ranges::any_of(document->layers->layers(), [&](const Ref<HYVideoLayer>& layer) {
               return layer->compositionIdentifier() == compositionIdentifier;
           });
}

void CommentStore::insertLayer(const QString& compositionIdentifier) {
    const auto document = show();
    const auto kind = HYLayerTemplateRepository::sharedLayerTemplateRepository().layerTemplate(compositionIdentifier);
    if (!document || !kind) return;
    if (const auto layer = document->layers->insertLayerTemplate(kind, 0))
        layer->changeLiveSetting(layer->editSetting());
}

bool CommentStore::hasCommentsLayer() const {
    return hasLayer(ListLayer);
}

bool CommentStore::hasSingleCommentLayer() const {
    return hasLayer(SingleLayer);
}

bool CommentStore::isSingleCommentLayerLive() const {
    const auto document = show();
    return document && std::ranges::any_of(document->layers->layers(), [](const Ref<HYVideoLayer>& layer) {
               return layer->compositionIdentifier() == SingleLayer && isOnAir(layer->liveState);
           });
}

void CommentStore::insertCommentsLayer() {
    insertLayer(ListLayer);
}

void CommentStore::insertSingleCommentLayer() {
    insertLayer(SingleLayer);
}

} // namespace vela
