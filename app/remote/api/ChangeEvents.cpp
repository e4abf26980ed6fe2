#include "app/remote/api/ChangeEvents.h"

#include "app/remote/api/ApiType.h"
#include "app/remote/server/RemoteRoute.h"
#include "platform/data/Json.h"
#include "platform/threads/HostClock.h"

namespace vela {

namespace {

constexpr Seconds QuietTime{0.3}, HeartbeatTime{3};

// Without what changes all the time, and so causes no event by itself.
QVariantMap essence(QVariantMap resource, const ApiObject& object) {
    QVariantMap attributes = resource.value("attributes").toMap();
    attributes.remove("output-values");
    attributes.remove("summary");
    resource["attributes"] = attributes;
    resource["value"] = object.value;
    return resource;
}

void handleSocketRequest(const RemoteExchange& exchange) {
    if (!exchange.connection || !exchange.request.asksForWebSocket())
        return exchange.sendError(apiError(400, "This path takes only WebSockets."));
    const bool wantsHeartbeat = exchange.request.parameter("heartbeat").has_value();
    Queue::main().async(
        [=, responder = *exchange.connection] { ChangeEvents::shared().addClient(responder, wantsHeartbeat); });
}

const bool added = addRemoteRoute({"/api/v1/socket", {"GET"}, handleSocketRequest});

} // namespace

// Follows one object and, through others of its kind, all below it. Observers only say that something may have
// happened; what it was is found by comparing with what the clients know.
class ChangeEvents::Watch : public std::enable_shared_from_this<Watch> {
public:
    static std::shared_ptr<Watch> of(const ApiObject& object) {
        auto watch = std::make_shared<Watch>();
        watch->bind(object);
        watch->followChildren(false);
        if (object.type) watch->known_ = essence(object.resource(), object);
        return watch;
    }

    // Null when it is not followed.
    Watch* find(const ApiObject& object) {
        if (!object.type) return this;
        const Watch* parent = find(*object.parent);
        return parent ? parent->children_.value({object.type, object.id}).get() : nullptr;
    }

    // Looks at it on a later turn, once for all calls until then.
    Block trigger() {
        return [weak = weak_from_this(), isDue = isDue_] {
            if (isDue->exchange(true)) return;
            Queue::main().async([weak, isDue] {
                *isDue = false;
                if (const auto self = weak.lock()) self->look();
            });
        };
    }

private:
    using Children = QHash<std::pair<const ApiType*, QString>, std::shared_ptr<Watch>>;

    void bind(const ApiObject& object) {
        object_ = object;
        tokens_.clear();
        const auto keep = [&](const ApiType::Observe& observe) {
            if (observe) std::ranges::move(observe(object, trigger()), std::back_inserter(tokens_));
        };
        if (object.type) keep(object.type->observe);
        for (const ApiType* childType : ApiType::below(object.type)) keep(childType->observeMembers);
    }

    void look() {
        if (object_.type && !isStillThere()) return;
        hasOtherChildren_ |= followChildren(true);
        if (!object_.type) return;
        if (quietTimer_)
            isWaiting_ = true;
        else
            tellChange();
    }

    // Whether the object is in its show by now: its parent may not have looked yet.
    bool isStillThere() const {
        QStringList path;
        for (const ApiObject* each = &object_; each->type; each = each->parent.get())
            path = QStringList{each->type->name, each->id} + path;
        const Result<ApiObject> now = ApiObject::find(path);
        return now && now->object == object_.object;
    }

    // Whether any came or went.
    bool followChildren(bool tells) {
        Children gone = std::exchange(children_, {});
        QList<ApiObject> come;
        for (const ApiType* type : ApiType::below(object_.type)) {
            if (!type->observeMembers) continue;
            for (const ApiMember& member : type->members(object_)) {
                if (children_.contains({type, member.id})) continue;
                const auto known = gone.value({type, member.id});
                const bool stays = known && known->follow(member);
                children_.insert({type, member.id}, stays ? gone.take({type, member.id}) : nullptr);
                if (!stays) come.append(object_.child(*type, member));
            }
        }
        for (const auto& watch : std::as_const(gone)) {
            QVariantMap resource = watch->object_.identifier();
            resource.insert("links", QVariantMap{{"self", watch->object_.path()}});
            shared().send("removed", resource);
        }
        for (const ApiObject& child : come) {
            children_[{child.type, child.id}] = of(child);
            if (tells) shared().send("added", child.resource());
        }
        return !gone.isEmpty() || !come.isEmpty();
    }

    // Takes what stands under its identifier now. False when that is another object with children of its own.
    bool follow(const ApiMember& member) {
        if (member.object == object_.object && member.value == object_.value) return true;
        if (!ApiType::below(object_.type).isEmpty()) return false;
        bind(object_.parent->child(*object_.type, member));
        trigger()();
        return true;
    }

    void tellChange() {
        const QVariantMap resource = object_.resource();
        const QVariantMap before = std::exchange(known_, essence(resource, object_));
        if (!std::exchange(hasOtherChildren_, false) && before == known_) return;
        shared().send("changed", resource);
        quietTimer_ = Timer::once(Queue::main(), QuietTime, [weak = weak_from_this()] {
            const auto self = weak.lock();
            if (!self) return;
            self->quietTimer_.reset();
            if (std::exchange(self->isWaiting_, false)) self->look();
        });
    }

    ApiObject object_;
    Children children_;
    std::vector<Token> tokens_;
    const std::shared_ptr<std::atomic<bool>> isDue_ = std::make_shared<std::atomic<bool>>(false);
    QVariantMap known_;
    std::optional<Timer> quietTimer_;
    bool isWaiting_ = false, hasOtherChildren_ = false;
};

ChangeEvents& ChangeEvents::shared() {
    static auto* events = new ChangeEvents;
    return *events;
}

void ChangeEvents::addClient(const HttpResponder& responder, bool wantsHeartbeat) {
    if (!root_) root_ = Watch::of({});
    const int number = ++lastClient_;
    clients_[number] = responder.acceptWebSocket(
        Queue::main(), {.closed = [this, number](const Error&) { removeClient(number); }}, {.messageSize = 4 << 10});
    if (!wantsHeartbeat) return;
    const auto beat = [this, number] {
        clients_[number].sendText(R"({"event":"heartbeat","time":)" + QByteArray::number(hostSeconds(), 'f', 3) + '}');
    };
    beat();
    heartbeats_[number] = Timer(Queue::main(), HeartbeatTime, beat);
}

void ChangeEvents::removeClient(int number) {
    clients_.erase(number);
    heartbeats_.erase(number);
    if (clients_.empty()) root_.reset();
}

void ChangeEvents::objectMayHaveChanged(const ApiObject& object) {
    if (Watch* watch = root_ ? root_->find(object) : nullptr) watch->trigger()();
}

void ChangeEvents::send(const char* event, const QVariantMap& resource) {
    queue_.async([clients = clients_, message = QVariantMap{{"event", event}, {"data", resource}}] {
        const QByteArray text = writeJson(jsonValue(message)).value();
        for (const auto& [number, socket] : clients) socket.sendText(text);
    });
}

} // namespace vela
