#include "platform/ui/ValueTransformer.h"

#include <map>
#include <mutex>

namespace vela {

namespace {

struct Registry {
    std::mutex mutex;
    std::map<QString, ValueTransformer> transformers;

    Registry() {
        auto negate = [](const QVariant& value) { return QVariant(!value.toBool()); };
        transformers["NSNegateBoolean"] = {negate, negate};
        transformers["NSIsNil"] = {[](const QVariant& value) { return QVariant(!value.isValid()); }, {}};
        transformers["NSIsNotNil"] = {[](const QVariant& value) { return QVariant(value.isValid()); }, {}};
    }
};

Registry& registry() {
    static Registry registry;
    return registry;
}

} // namespace

const ValueTransformer* ValueTransformer::named(const QString& name) {
    std::lock_guard lock(registry().mutex);
    auto found = registry().transformers.find(name);
    return found == registry().transformers.end() ? nullptr : &found->second;
}

bool ValueTransformer::add(const QString& name, ValueTransformer transformer) {
    std::lock_guard lock(registry().mutex);
    registry().transformers.insert_or_assign(name, std::move(transformer));
    return true;
}

} // namespace vela
