#include "app/core/rendering/templates/HYCompositionTemplateArrayController.h"

#include "app/base/uikit/values/Texts.h"
#include "platform/data/UserDefaults.h"

namespace vela {

static bool holds(const Object& entry, const QString& key, const QString& foldedText) {
    return folded(entry.valueForKey(key).toString()).contains(foldedText);
}

static bool matches(const Object& entry, const QString& foldedSearch) {
    for (const char* key : {"categories", "name", "tagline", "descriptionText"})
        if (holds(entry, QString::fromLatin1(key), foldedSearch)) return true;
    return false;
}

void HYCompositionTemplateArrayController::updateFilterPredicate() {
    const bool showsDebug = UserDefaults::standard().boolValue(QStringLiteral("Debug"));
    const QString search = folded(filterString());
    QStringList always;
    for (const QString& name : alwaysIncludedNames()) always.append(folded(name));

    if (showsDebug && search.isEmpty()) {
        setFilter({});
    } else {
        setFilter([=](const Ref<Object>& entry) {
            for (const QString& name : always)
                if (holds(*entry, QStringLiteral("name"), name)) return true;
            const QString categories = QStringLiteral("categories");
            if (!showsDebug && entry->valueForKey(categories).toString().contains(QLatin1String("Debug"))) return false;
            return search.isEmpty() || matches(*entry, search);
        });
    }
    if (selectionIndexes().isEmpty() && !arrangedObjects.isEmpty()) setSelectionIndex(0);
}

} // namespace vela
