#include "app/core/rendering/templates/PictureReach.h"

#include "app/core/rendering/templates/HYCompositionTemplate.h"
#include "platform/composition/PatchDescription.h"
#include "platform/data/PropertyList.h"

#include <QCryptographicHash>

namespace vela {

static Reach readReach(HYCompositionTemplate& compositionTemplate) {
    const auto composition = compositionTemplate.composition();
    const QStringList places = composition ? composition->rootPatch()->picturePlaces : QStringList();
    if (places.isEmpty()) return Reach::harmless();
    const QVariantList content{compositionTemplate.rootValueForKey("rootPatch"),
                               compositionTemplate.rootValueForKey("inputParameters").toMap()};
    const QByteArray digest =
        QCryptographicHash::hash(writePropertyList(content).valueOr({}), QCryptographicHash::Sha256);
    // The template's own name may be that of its file.
    const QString name = compositionTemplate.rootValueForKey("name").toString();
    const QString from = places.contains("") ? QStringLiteral("any file or address") : places.join(", ");
    return {QStringLiteral("Load pictures with the composition"),
            QStringLiteral("\"%1\", from %2 (%3)")
                .arg(name.isEmpty() ? compositionTemplate.compositionIdentifier() : name, from,
                     QString::fromLatin1(digest.toHex().left(16)))};
}

Reach pictureReachOf(HYCompositionTemplate& compositionTemplate) {
    // Renderers and saving ask again and again, and a template keeps its composition.
    static std::mutex mutex;
    static auto& known = *new QHash<QString, Reach>;
    std::lock_guard lock(mutex);
    const QString key = compositionTemplate.identifier;
    if (const auto found = known.constFind(key); found != known.constEnd()) return *found;
    return *known.insert(key, readReach(compositionTemplate));
}

void pictureReachWasStored(HYCompositionTemplate& compositionTemplate) {
    const Reach reach = pictureReachOf(compositionTemplate);
    if (!compositionTemplate.isFromDocument) reach.wasEntered();
    reach.wasStored();
}

} // namespace vela
