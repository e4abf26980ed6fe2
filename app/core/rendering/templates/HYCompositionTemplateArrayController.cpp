#include "app/core/rendering/templates/HYCompositionTemplateArrayController.h"

#include "app/core/rendering/templates/TemplateSearch.h"
#include "platform/data/UserDefaults.h"

#include <QSet>

namespace vela {

// Without case and accents.
static QString folded(const QString& text) {
    QString result;
    for (const QChar c : text.normalized(QString::NormalizationForm_KD))
        if (!c.isMark()) result.append(c);
    return result.toCaseFolded();
}

static bool holds(const Object& entry, const QString& key, const QString& foldedText) {
    return folded(entry.valueForKey(key).toString()).contains(foldedText);
}

bool templateMatchesSearch(const Object& entry, const QString& search) {
    const QString text = folded(search);
    for (const char* key : {"categories", "name", "tagline", "descriptionText"})
        if (holds(entry, QString::fromLatin1(key), text)) return true;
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
            return search.isEmpty() || templateMatchesSearch(*entry, search);
        });
    }
    if (selectionIndexes().isEmpty() && !arrangedObjects.isEmpty()) setSelectionIndex(0);
}

} // namespace vela
