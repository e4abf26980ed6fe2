// The comments of a show, for remote control.
#include "app/core/document/HYDocument.h"
#include "app/kinds/social/comments/CommentStore.h"
#include "app/kinds/social/comments/StrangersInput.h"
#include "app/remote/api/ApiType.h"
#include "app/remote/server/RemoteExchange.h"
#include "platform/data/Json.h"
#include "platform/data/Values.h"
#include "platform/net/ThisMachine.h"
#include "platform/object/Try.h"

namespace vela {

namespace {

Ref<CommentStore> storeOf(const ApiObject& show) {
    return show.document()->attachment<CommentStore>();
}

QVariantMap attributes(const ApiObject& object) {
    const auto comment = object.as<HYComment>();
    const auto service = comment->socialSourceServiceInfo();
    const auto text = [](const QString& value) { return value.isEmpty() ? jsonNull() : value; };
    return {{"comment", comment->comment()},
            {"user-name", comment->userName()},
            {"user-image-url", text(comment->userImageURL().toString(QUrl::FullyEncoded))},
            {"service", text(service ? service->name() : QString())},
            {"date", text(comment->date().toUTC().toString(Qt::ISODateWithMs))},
            {"is-favorite", comment->isFavorite()},
            {"is-live", comment->isLive()}};
}

void write(HYComment& comment, const QVariantMap& attributes) {
    if (const auto isFavorite = boolValue(attributes.value("is-favorite"))) comment.isFavorite = *isFavorite;
}

Result<ApiType::Created> create(const ApiObject& show, const QVariantMap& attributes) {
    TRY(const QString message, requiredText(attributes, "comment"));
    TRY(const QString author, requiredText(attributes, "user-name"));
    const auto text = [&](const QString& key) { return stringValue(attributes.value(key)).value_or(QString()); };
    const QDateTime date = QDateTime::fromString(text("date"), Qt::ISODateWithMs);
    const auto service =
        text("service").isEmpty() ? nullptr : make<HYSocialSourceServiceInfo>(text("service"), QImage());
    const auto comment = HYComment::commentWithMessage(
        message, author, date.isValid() ? date : QDateTime::currentDateTimeUtc(), service);
    // It is fetched as soon as somebody sees the comment, which might steer another program of this computer.
    const QUrl picture(text("user-image-url"));
    if (!isThisMachine(picture.host()) || areRequestsProtected()) comment->userImageURL = webAddressOrNone(picture);
    write(*comment, attributes);

    const auto first = storeOf(show)->commentEqualTo(*comment);
    storeOf(show)->addComments({comment});
    const auto kept = first ? first : comment;
    return ApiType::Created{{kept->uuid, kept}, !first};
}

const bool added = addApiType({
    .name = "comments",
    .parent = "documents",
    .notFound = "Comment not found: ",
    .members =
        [](const ApiObject& show) {
            return apiMembers(storeOf(show)->comments(), [](const HYComment& comment) { return comment.uuid(); });
        },
    .attributes = attributes,
    .create = create,
    .update =
        [](const ApiObject& comment, const QVariantMap& attributes) {
            write(*comment.as<HYComment>(), attributes);
            return Result<void>();
        },
});

} // namespace

} // namespace vela
