#include "platform/object/ObservedPath.h"

#include "platform/object/Observation.h"

#include <QSet>
#include <algorithm>

namespace vela {

namespace {

using Place = PathNode::Place;

template <typename T> bool isSame(const Weak<T>& one, const Weak<T>& other) {
    return !one.owner_before(other) && !other.owner_before(one);
}

bool isSame(const Place& one, const Place& other) {
    return isSame(one.object, other.object) && one.level == other.level && one.isInList == other.isInList &&
           isSame(one.dependent, other.dependent) && one.path == other.path;
}

// Paths are followed anew at every change on the way; the log hears of each fault once.
void reportOnce(const Object& object, const QString& key, const char* fault) {
    static auto& mutex = *new std::mutex;
    static auto& reported = *new QSet<QString>;
    const QString text = QStringLiteral("The observed key \"%1\" of %2 %3").arg(key, object.className(), fault);
    {
        std::lock_guard lock(mutex);
        if (reported.contains(text)) return;
        reported.insert(text);
    }
    qWarning("%s", qUtf8Printable(text));
}

bool followsItself(const Place& place) {
    for (auto above = place.dependent.lock(); above; above = above->place.dependent.lock())
        if (isSame(above->place.object, place.object) && above->place.key() == place.key()) return true;
    return false;
}

} // namespace

QStringList ObservedPath::keysOf(const Object& object, const QString& keyPath) {
    return object.hasKey(keyPath) ? QStringList(keyPath) : keyPath.split('.');
}

void ObservedPath::begin(const Ref<Object>& root, const QStringList& keys) {
    std::unique_lock lock(mutex_);
    const auto node = root_ = add({root, {.object = root, .path = keys}});
    lock.unlock();
    follow(node);
}

void ObservedPath::valueChanged(Ref<PathNode> node) {
    for (; node; node = node->place.dependent.lock())
        if (!node->place.isLeaf()) follow(node);
}

void ObservedPath::end() {
    Objects held;
    std::lock_guard lock(mutex_);
    if (const auto root = std::exchange(root_, {})) remove(*root, held);
}

// Values are read outside the lock. When another thread has set the children meanwhile, it may have seen later values
// than we did, so we read again.
void ObservedPath::follow(const Ref<PathNode>& node) {
    std::vector<Ref<PathNode>> children;
    for (bool isSet = false; !isSet;) {
        const unsigned version = (std::lock_guard(mutex_), node->version);
        const auto wanted = childrenOf(node);
        Objects held;
        std::lock_guard lock(mutex_);
        if (!node->isOnPath) return;
        isSet = node->version == version;
        if (isSet) setChildren(*node, wanted, held);
        children = node->children;
    }
    for (const auto& child : children) follow(child);
}

std::vector<ObservedPath::Child> ObservedPath::childrenOf(const Ref<PathNode>& node) {
    const Place& place = node->place;
    const auto object = place.object.lock();
    if (!object) return {};
    const QStringList affecting = Observation::pathsAffecting(*object, place.key());
    if (affecting.isEmpty() && !object->hasKey(place.key()) && !object->valueForKey(place.key()).isValid())
        reportOnce(*object, place.key(), "names no property");

    std::vector<Child> children;
    for (const QString& path : affecting)
        children.push_back({object,
                            {.object = object,
                             .path = keysOf(*object, path),
                             .isDependency = true,
                             .dependent = node,
                             .parent = node}});
    if (!place.isLeaf()) {
        Place next = place;
        ++next.level;
        next.parent = node;
        addChildren(object->valueForKey(place.key()), next, children);
    }
    std::erase_if(children, [](const Child& child) {
        if (!followsItself(child.place)) return false;
        reportOnce(*child.object, child.place.key(), "depends on itself");
        return true;
    });
    return children;
}

void ObservedPath::addChildren(const QVariant& value, Place place, std::vector<Child>& children) {
    if (value.typeId() == QMetaType::QVariantList) {
        place.isInList = true;
        const QVariantList entries = value.toList();
        for (const QVariant& entry : entries) addChildren(entry, place, children);
    } else if (auto object = value.value<Ref<Object>>()) {
        place.object = object;
        children.push_back({std::move(object), std::move(place)});
    }
}

void ObservedPath::setChildren(PathNode& node, const std::vector<Child>& wanted, Objects& held) {
    auto former = std::exchange(node.children, {});
    for (const Child& child : wanted) {
        const auto kept =
            std::ranges::find_if(former, [&](const auto& other) { return other && isSame(other->place, child.place); });
        node.children.push_back(kept != former.end() ? std::move(*kept) : add(child));
    }
    for (const auto& gone : former)
        if (gone) remove(*gone, held);
    ++node.version;
}

Ref<PathNode> ObservedPath::add(const Child& child) {
    auto node = std::make_shared<PathNode>(child.place);
    observation_.watch(*child.object, node);
    return node;
}

void ObservedPath::remove(PathNode& node, Objects& held) {
    node.isOnPath = false;
    if (auto object = node.place.object.lock()) {
        observation_.unwatch(*object, node);
        held.push_back(std::move(object));
    }
    for (const auto& child : std::exchange(node.children, {})) remove(*child, held);
}

} // namespace vela
