#include "app/core/rendering/templates/CompositionReach.h"

#include "app/core/rendering/compositions/HYRenderer.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/rendering/templates/HYCompositionTemplate.h"
#include "platform/composition/PatchDescription.h"
#include "platform/data/PropertyList.h"
#include "platform/data/Values.h"
#include "platform/object/UndoManager.h"

#include <QCryptographicHash>

namespace vela {

static CompositionReach readReach(HYCompositionTemplate& compositionTemplate) {
    CompositionReach reach{Reach::harmless(), Reach::harmless(), Reach::harmless()};
    const auto composition = compositionTemplate.composition();
    if (!composition) return reach;
    const QStringList places = composition->rootPatch()->picturePlaces;
    const bool controlsSources = std::ranges::any_of(composition->outputKeys(), [](const QString& key) {
        return key.startsWith(HYProtocolOutputSourceControlPrefix);
    });
    const bool takesAccounts = std::ranges::any_of(composition->inputKeys(), [](const QString& key) {
        return key.endsWith(HYProtocolSuffixTypeAccount + HYProtocolSuffixData);
    });
    if (places.isEmpty() && !controlsSources && !takesAccounts) return reach;

    const QVariantList content{compositionTemplate.rootValueForKey("rootPatch"),
                               compositionTemplate.rootValueForKey("inputParameters").toMap()};
    const QByteArray written = writePropertyList(content).valueOr({});
    const QByteArray digest = QCryptographicHash::hash(written, QCryptographicHash::Sha256).toHex().left(16);
    // The template's own name may be that of its file.
    const QString stored = compositionTemplate.rootValueForKey("name").toString();
    const QString name = stored.isEmpty() ? compositionTemplate.compositionIdentifier() : stored;
    const QString from = places.contains("") ? QStringLiteral("any file or address") : places.join(", ");
    if (!places.isEmpty())
        reach.pictures = {QStringLiteral("Load pictures with the composition"),
                          QStringLiteral("\"%1\", from %2 (%3)").arg(name, from, QString::fromLatin1(digest))};
    if (controlsSources && written.contains("mouseEvent"))
        reach.clicks = {QStringLiteral("Click in web pages, where you may be signed in, with the composition"),
                        QStringLiteral("\"%1\" (%2)").arg(name, QString::fromLatin1(digest))};
    if (takesAccounts)
        reach.accounts = {QStringLiteral("Sign in to your accounts with the composition"),
                          QStringLiteral("\"%1\" (%2)").arg(name, QString::fromLatin1(digest))};
    return reach;
}

CompositionReach CompositionReach::of(HYCompositionTemplate& compositionTemplate) {
    // Renderers and saving ask again and again, and a template keeps its composition.
    static std::mutex mutex;
    static auto& known = *new QHash<QString, CompositionReach>;
    const QString key = compositionTemplate.identifier;
    std::unique_lock lock(mutex);
    if (const auto found = known.constFind(key); found != known.constEnd()) return *found;
    lock.unlock(); // a large one takes a while, and frames on air ask for others
    const CompositionReach reach = readReach(compositionTemplate);
    lock.lock();
    return *known.insert(key, reach);
}

QList<Reach> picturesNamedIn(const Ref<HYCompositionTemplate>& compositionTemplate, const QVariantMap& inputValues) {
    QList<Reach> found;
    const auto composition = compositionTemplate ? compositionTemplate->composition() : nullptr;
    if (!composition || compositionTemplate->isFromDocument) return found;
    for (const QString& key : composition->rootPatch()->picturePlaceInputs) {
        const QVariant value = inputValues.value(key);
        const QVariant own = composition->attributes().value(key).toMap().value(PortAttributeDefaultValueKey);
        if (value == own || value == compositionTemplate->defaultValueForInputKey(key)) continue;
        for (const QString& line : stringValue(value).value_or(QString()).split('\n'))
            if (const QString place = line.trimmed(); place.contains(u"://") && !place.startsWith(u"data:"))
                found.append({QStringLiteral("Load a picture"), place});
    }
    return found;
}

bool arePicturesHeldBack(const HYRenderer& renderer) {
    QVariantMap places;
    if (const auto composition = renderer.composition())
        for (const QString& key : composition->rootPatch()->picturePlaceInputs)
            places.insert(key, renderer.valueForInputKey(key));
    const ChangesFromElsewhere nobodysWord(false);
    return std::ranges::any_of(picturesNamedIn(renderer.compositionTemplate(), places), [](const Reach& picture) {
        picture.wasEntered(); // by a hand or the composition, unless a show has brought it along
        return picture.isHeldBack();
    });
}

bool mayClickInPages(HYCompositionTemplate& compositionTemplate) {
    if (!compositionTemplate.isFromDocument) return true;
    const Reach clicks = CompositionReach::of(compositionTemplate).clicks;
    return !clicks.isHarmless() && !clicks.isHeldBack();
}

bool mayUseAccounts(HYCompositionTemplate& compositionTemplate) {
    return !compositionTemplate.isFromDocument || !CompositionReach::of(compositionTemplate).accounts.isHeldBack();
}

void compositionReachWasStored(HYCompositionTemplate& compositionTemplate) {
    for (const Reach& reach : CompositionReach::of(compositionTemplate).all()) {
        if (!compositionTemplate.isFromDocument) reach.wasEntered();
        reach.wasStored();
    }
}

} // namespace vela
