#include "app/core/sources/groups/HYSourceGroupItem.h"

#include "app/core/undo/HYUndoManager.h"
#include "libs/foundation/Strings.h"
#include "platform/data/Values.h"

namespace vela {

namespace {

std::optional<HYSourceGroupType> decodeType(const QVariantMap& stored) {
    if (const auto category = integerValue(stored.value("provided"))) return HYSourceCategory(*category);
    if (const auto name = stringValue(stored.value("custom"))) return *name;
    return std::nullopt;
}

QVariantMap encodeType(const HYSourceGroupType& type) {
    if (const auto* category = std::get_if<HYSourceCategory>(&type)) return {{"provided", qint64(*category)}};
    return {{"custom", std::get<QString>(type)}};
}

} // namespace

Error sourceGroupDecodingError(const QString& key) {
    return Error::describing(QStringLiteral("HYSourceGroup"), 0, QStringLiteral("Decoding error at \"%1\"").arg(key));
}

HYSourceGroupItem::HYSourceGroupItem(HYSourceGroupType type, UndoManagerGetter undoManager, const QString& identifier)
    : identifier(identifier.isEmpty() ? UUIDString() : identifier),
      type(this, "type", std::move(type)),
      undoManager_(std::move(undoManager)) {}

void HYSourceGroupItem::setup() {
    typeObserver_ = observe(this, type.name(), Old, [this](const Change& change) {
        const auto manager = undoManager_();
        if (!manager) return;
        manager->registerUndo(
            refOf(this), [before = change.old<HYSourceGroupType>()](HYSourceGroupItem& item) { item.type = before; });
    });
}

Result<Ref<HYSourceGroupItem>> HYSourceGroupItem::fromDictionary(const QVariantMap& dictionary,
                                                                 UndoManagerGetter undoManager) {
    const auto type = decodeType(dictionary.value("type").toMap());
    const auto identifier = stringValue(dictionary.value("identifier"));
    const auto isExpanded = boolValue(dictionary.value("isExpanded"));
    if (!type) return sourceGroupDecodingError("type");
    if (!identifier) return sourceGroupDecodingError("identifier");
    if (!isExpanded) return sourceGroupDecodingError("isExpanded");

    auto item = make<HYSourceGroupItem>(*type, std::move(undoManager), *identifier);
    item->isExpanded = *isExpanded;
    return item;
}

QVariantMap HYSourceGroupItem::dictionaryRepresentation() const {
    return {{"type", encodeType(type())}, {"identifier", identifier}, {"isExpanded", isExpanded()}};
}

bool HYSourceGroupItem::precedes(const HYSourceGroupType& other) const {
    const HYSourceGroupType own = type();
    const auto *category = std::get_if<HYSourceCategory>(&own), *otherCategory = std::get_if<HYSourceCategory>(&other);
    return category && (!otherCategory || sourceCategoryComesBefore(*category, *otherCategory));
}

QString HYSourceGroupItem::nameOf(const HYSourceGroupType& type) {
    const auto* category = std::get_if<HYSourceCategory>(&type);
    return category ? stringFromSourceCategory(*category) : std::get<QString>(type);
}

} // namespace vela
