#include "app/kinds/social/comments/CommentStore.h"

#include "app/core/engines/HYProgramRenderingEngine.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/layers/templates/HYLayerTemplateRepository.h"
#include "app/core/rendering/compositions/HYFilter.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/show/Show.h"
#include "app/core/sources/HYSource.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Log.h"
#include "platform/threads/MainThread.h"

#include <source_location>

namespace vela {

namespace {

const bool added = addShowAttachment<CommentStore>();

const QString ListLayer = QStringLiteral("com.nemba.velacast.layer.comments");
const QString SingleLayer = QStringLiteral("com.nemba.marbeck.layer.comment");

// A busy chat would drown everything else, so these are traces.
void trace(const char* method, const QString& text, std::source_location place = std::source_location::current()) {
    velaLog(LogMiscellaneous, 4,
            QStringLiteral("\nCOMMENTS\nMETHOD %1:%2\n\t%3\n").arg(method, QString::number(place.line()), text));
}

void assign(const Ref<HYComment>& comment, HYProtocolRenderer& renderer) {
    if (!renderer.inputKeys().contains(HYProtocolInputLiveComment)) return;
    renderer.setValue(comment ? comment->dictionaryRepresentation() : QVariant(), HYProtocolInputLiveComment);
    renderer.needsRendering = true;
}

} // namespace

void CommentStore::setup() {
    const auto hear = [this](const QString& name, const Object* sender, const QString& key, auto handler) {
        tokens_.push_back(NotificationCenter::shared().observe(
            this, name, sender, [key, handler](Notification& heard) { handler(heard.userInfo.value(key)); },
            dispatch_async_to_main_if_needed));
    };
    hear(HYNewCommentsReceivedNotification, nullptr, HYNewCommentsUserInfoKey,
         [this](const QVariant& received) { newComments(received); });
    hear(HYLiveCommentDidChangeNotification, nullptr, HYLiveCommentDidChangeUserInfoKey,
         [this](const QVariant& live) { liveCommentDidChange(fromVariant<Ref<HYComment>>(live).value_or(nullptr)); });
    hear(HYDocumentDidAddLayersNotification, show().get(), HYDocumentLayerUserInfoKey, [this](const QVariant& value) {
        if (const auto layers = fromVariant<QList<Ref<HYVideoLayer>>>(value)) assignLiveComment(*layers);
    });
}

void CommentStore::cleanup() {
    tokens_.clear();
    liveComment = nullptr;
}

void CommentStore::newComments(const QVariant& received) {
    const QVariantList entries = fromVariant<QVariantList>(received).value_or(QVariantList());
    trace(__func__, QStringLiteral("comments = %1").arg(entries.size()));
    for (const QVariant& entry : entries) addComment(fromVariant<Ref<HYComment>>(entry).value_or(nullptr));
}

void CommentStore::addComments(const QList<Ref<HYComment>>& received) {
    dispatch_async_to_main_if_needed([self = refOf(this), received] {
        for (const auto& comment : received) self->addComment(comment);
    });
}

void CommentStore::addComment(const Ref<HYComment>& comment) {
    if (!comment) return trace(__func__, "This should never happen");
    trace(__func__, "Possible duplicate comment\n\tRaw comment text = " + comment->comment().simplified());
    const auto document = show();
    if (!document || commentEqualTo(*comment)) return;
    commentsByHash_.insert(comment->hash(), comment);
    comments.insert(0, comment);
    if (const auto& engine = document->programRenderingEngine)
        engine->storeEvent(HYProtocolEventCommentsReceivedEventID,
                           {{HYProtocolEventCommentDictionary, QVariantList{comment->dictionaryRepresentation()}}});
    NotificationCenter::shared().post(HYNewCommentsApprovedNotification, document.get(),
                                      {{HYNewCommentsUserInfoKey, toVariant(QList<Ref<HYComment>>{comment})}});
}

void CommentStore::removeObjectFromCommentsAtIndex(int index) {
    const auto comment = comments().value(index);
    if (!comment) return;
    commentsByHash_.remove(comment->hash(), comment);
    comments.removeAt(index);
}

Ref<HYComment> CommentStore::commentEqualTo(const HYComment& comment) const {
    for (const auto& known : commentsByHash_.values(comment.hash()))
        if (known.get() == &comment || known->isEqual(comment)) return known;
    return nullptr;
}

void CommentStore::liveCommentDidChange(const Ref<HYComment>& comment) {
    liveComment = comment;
    const auto document = show();
    if (!document) return;
    if (document->layers) assignLiveComment(document->layers->layers());
    if (!document->sourceRepository) return;
    for (const auto& source : document->sourceRepository->sources()) {
        if (const auto composition = source->composition()) assign(comment, *composition);
        for (const auto& filter : source->filters()) assign(comment, *filter);
    }
}

// The program draws the layer, which follows only the visible inputs of its variant.
void CommentStore::assignLiveComment(const QList<Ref<HYVideoLayer>>& layers) const {
    for (const auto& layer : layers) {
        for (const auto& variant : layer->settings()) assign(liveComment, *variant);
        assign(liveComment, *layer);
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

void CommentStore::insertCommentsLayer() {
    insertLayer(ListLayer);
}

void CommentStore::insertSingleCommentLayer() {
    insertLayer(SingleLayer);
}

} // namespace vela
