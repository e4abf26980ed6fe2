#include "app/remote/api/ApiRequest.h"

#include "app/core/document/HYDocument.h"
#include "app/core/undo/HYUndoManager.h"
#include "app/remote/api/ApiSelection.h"
#include "app/remote/api/ApiType.h"
#include "app/remote/api/ChangeEvents.h"
#include "platform/data/Json.h"
#include "platform/data/Values.h"
#include "platform/object/Try.h"
#include "platform/threads/HostClock.h"

namespace vela {

namespace {

constexpr Seconds LongestHold{30}, LongestWay{5};

// Where the line was cut it arrives when nobody expects it any more.
bool isLate(const HttpServerRequest& request) {
    const auto askedAt = request.parameter("asked");
    return askedAt && Seconds(hostSeconds() - askedAt->toDouble()) > LongestWay;
}

// What a path means, whether or not its objects are there.
struct Target {
    enum Kind { Collection, Resource, Action };
    Kind kind;
    const ApiType* type;
    QStringList objectPath; // for a collection, that of its parent
    QString action = {}, argument = {};

    static std::optional<Target> of(const QStringList& path) {
        const ApiType* type = nullptr;
        qsizetype at = 0;
        for (; at < path.size(); at += 2) {
            const ApiType* next = ApiType::named(path[at], type);
            if (!next) break;
            if (at + 1 == path.size()) return Target{Collection, next, path.first(at)};
            type = next;
        }
        if (!type) return {};
        if (at == path.size()) return Target{Resource, type, path};
        const QString action = path[at] + (at + 1 < path.size() ? "/*" : "");
        if (at + 2 < path.size() || path[at].contains('/') || !type->actions.contains(action)) return {};
        return Target{Action, type, path.first(at), action, path.value(at + 1)};
    }

    QByteArrayList methods() const {
        QByteArrayList allowed{"GET"};
        if (kind == Action || (kind == Collection && type->create)) allowed.append("POST");
        if (kind == Resource && type->update) allowed.append("PATCH");
        if (kind == Resource && type->remove) allowed.append("DELETE");
        return allowed;
    }
};

// What a request wants written.
struct Body {
    QVariantMap attributes;
    QVariant type = {}, id = {}; // where it names them

    static Result<Body> of(const QByteArray& json) {
        const auto object = mapValue(readJson(json).valueOr({}));
        if (!object) return apiError(400, "A JSON object is expected.");
        const auto data = mapValue(object->value("data"));
        if (!data) return Body{*object};
        return Body{mapValue(data->value("attributes")).value_or(QVariantMap()), data->value("type"),
                    data->value("id")};
    }

    Result<void> checkIsFor(const ApiType& wanted, const QStringList& identifiers) const {
        if (stringValue(type) && type != wanted.name) return apiError(409, "The type is not that of the path.");
        if (stringValue(id) && !identifiers.contains(id.toString()))
            return apiError(409, "The id is not that of the path.");
        return {};
    }
};

// The values that the main thread has copied for the answer.
struct Outcome {
    int status = 200;
    QVariant data = {};
    QString self = {};
    bool isHeld = false;
};

Outcome outcomeOf(const ApiObject& object, int status = 200) {
    return {status, object.resource(), object.path()};
}

class ApiRequest : public std::enable_shared_from_this<ApiRequest> {
public:
    ApiRequest(const RemoteExchange& exchange, const Target& target, const ApiSelection& selection)
        : exchange_(exchange), target_(target), selection_(selection) {
        const HttpServerRequest& request = exchange.request;
        const auto update = request.method == "GET" ? request.parameter("update") : std::nullopt;
        if (update && (target.kind != Target::Resource || !target.type->update))
            body_ = apiError(400, "This path cannot be updated.");
        else if (update)
            body_ = Body::of(update->toUtf8());
        else if (request.method == "PATCH" || (request.method == "POST" && target.kind == Target::Collection))
            body_ = Body::of(request.body);
    }

    void run() {
        const Result<Outcome> outcome = resultFromMain([this] { return perform(); });
        if (!outcome) return exchange_.sendError(outcome.error());
        if (!outcome->isHeld) send(*outcome);
    }

private:
    Result<Outcome> perform() {
        TRY(const ApiObject object, ApiObject::find(target_.objectPath));
        if (body_ && !*body_) return body_->error();
        if (target_.kind == Target::Collection) return body_ ? create(object) : list(object);
        if (target_.kind == Target::Action) return act(object);
        if (body_) return update(object);
        if (exchange_.request.method != "DELETE") return outcomeOf(object);
        const auto show = object.document();
        const ChangesFromElsewhere canBeBroughtBack(show ? show->undoManager() : nullptr);
        const Result<void> removed = target_.type->remove(object);
        return removed ? Result<Outcome>(Outcome{204}) : removed.error();
    }

    Outcome list(const ApiObject& parent) const {
        QVariantList resources;
        for (const ApiMember& member : target_.type->members(parent))
            resources.append(parent.child(*target_.type, member).resource());
        return {200, resources, parent.path() + '/' + target_.type->name};
    }

    Result<Outcome> create(const ApiObject& parent) const {
        TRY((*body_)->checkIsFor(*target_.type, {}));
        TRY(const auto created, target_.type->create(parent, (*body_)->attributes));
        return outcomeOf(parent.child(*target_.type, created.member), created.isNew ? 201 : 200);
    }

    Result<Outcome> update(const ApiObject& object) const {
        TRY((*body_)->checkIsFor(*target_.type, {object.id, target_.objectPath.last()}));
        TRY(target_.type->update(object, (*body_)->attributes));
        ChangeEvents::shared().objectMayHaveChanged(object);
        return outcomeOf(object);
    }

    Result<Outcome> act(const ApiObject& object) {
        const auto pressedAt = exchange_.request.parameter("asked");
        const auto& hasJustBegun = target_.type->hasJustBegun;
        if (pressedAt && hasJustBegun && hasJustBegun(object, target_.action, pressedAt->toDouble()))
            return outcomeOf(object);
        // The block keeps this request until it has been called.
        const Block release = [self = shared_from_this(), object] {
            Queue::main().async([self, object] { self->sendHeldAnswer(object); });
        };
        const auto& holdAnswer = target_.type->holdAnswer;
        Token hold = holdAnswer && exchange_.connection ? holdAnswer(object, target_.action, release) : Token();
        TRY(target_.type->actions[target_.action](object, target_.argument));
        ChangeEvents::shared().objectMayHaveChanged(object);
        if (!hold) return outcomeOf(object);
        hold_ = std::move(hold);
        holdTimer_ = Timer::once(Queue::main(), LongestHold, release);
        return Outcome{.isHeld = true};
    }

    void sendHeldAnswer(const ApiObject& object) {
        if (!hold_) return;
        hold_.reset();
        holdTimer_ = {};
        Queue::global().async([self = shared_from_this(), outcome = outcomeOf(object)] { self->send(outcome); });
    }

    void send(const Outcome& outcome) const {
        if (outcome.status == 204) return exchange_.send({204});
        HttpHeaders headers;
        if (outcome.status == 201) headers.set("Location", outcome.self.toLatin1());
        exchange_.sendDocument(outcome.status, selection_.document(outcome.data, outcome.self), headers);
    }

    const RemoteExchange exchange_;
    const Target target_;
    const ApiSelection selection_;
    std::optional<Result<Body>> body_;
    // Main thread.
    Token hold_;
    Timer holdTimer_;
};

} // namespace

Error unknownPathError() {
    return apiError(404, "There is no such path.");
}

void handleApiRequest(const RemoteExchange& exchange) {
    const auto target = Target::of(exchange.request.pathParts().mid(2));
    if (!target) return exchange.sendError(unknownPathError());
    if (const QByteArrayList methods = target->methods(); !methods.contains(exchange.request.method))
        return exchange.sendAllowedMethods(methods);
    if (isLate(exchange.request)) return exchange.sendError(apiError(409, "It came too late, and was not done."));
    const Result<ApiSelection> selection = ApiSelection::of(exchange.request);
    if (!selection) return exchange.sendError(selection.error());
    std::make_shared<ApiRequest>(exchange, *target, *selection)->run();
}

} // namespace vela
