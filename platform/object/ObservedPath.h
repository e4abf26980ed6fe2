#pragma once

#include "platform/object/Object.h"

#include <vector>

namespace vela {

// An object that an observed key path leads to. The paths that its value follows, when it is a computed one, have nodes
// too.
struct PathNode {
    // A key of an object, and how the path came here.
    struct Place {
        Weak<Object> object;
        QStringList path;
        int level = 0;
        bool isInList = false;     // the value at the end is then a list of values
        bool isDependency = false; // not on the observed path itself
        Weak<PathNode> dependent;  // then, the node whose value follows this path
        Weak<PathNode> parent;

        bool isLeaf() const { return level == path.size() - 1; }
        const QString& key() const { return path[level]; }
    };

    explicit PathNode(Place where) : place(std::move(where)) {}

    const Place place;
    std::atomic<bool> isOnPath = true;
    std::vector<Ref<PathNode>> children; // this and the next under the path's mutex
    unsigned version = 0;                // counts how often the children were set
};

// The objects that the key path of one observation meets, as a tree; each of them tells the observation of changes. Any
// number of threads may follow the path at once. No getter or destructor runs under its lock, and an object that stays
// on the path is watched without a gap.
//
// A key that an object does not have, and values that follow each other in a circle, are logged.
class ObservedPath {
public:
    explicit ObservedPath(Observation& observation) : observation_(observation) {}

    // The keys of a path: a single one, when the object has one of that name, else those between the dots.
    static QStringList keysOf(const Object& object, const QString& keyPath);

    void begin(const Ref<Object>& root, const QStringList& keys);
    // The node's value has changed, and with it the values that follow it.
    void valueChanged(Ref<PathNode> node);
    void end();

private:
    struct Child {
        Ref<Object> object;
        PathNode::Place place;
    };
    using Objects = std::vector<Ref<Object>>; // are let go of outside the lock

    void follow(const Ref<PathNode>& node);
    static std::vector<Child> childrenOf(const Ref<PathNode>& node);
    static void addChildren(const QVariant& value, PathNode::Place place, std::vector<Child>& children);
    void setChildren(PathNode& node, const std::vector<Child>& wanted,
                     Objects& held); // under the mutex, as the next two
    Ref<PathNode> add(const Child& child);
    void remove(PathNode& node, Objects& held);

    Observation& observation_;
    std::mutex mutex_; // taken before an object's
    Ref<PathNode> root_;
};

} // namespace vela
