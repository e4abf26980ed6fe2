#include "app/core/rendering/templates/PictureReach.h"

#include "app/core/rendering/templates/HYCompositionTemplate.h"
#include "platform/composition/PatchDescription.h"
#include "platform/data/PropertyList.h"

#include <QCryptographicHash>

namespace vela {

static bool loadsPictures(const PatchDescription& patch) {
    return patch.className == u"QCNMImageImporterPlugIn" || patch.className == u"QCMotionJPEGPatchPlugIn" ||
           std::ranges::any_of(patch.nodes, [](const auto& node) { return node && loadsPictures(*node); });
}

static Reach readReach(HYCompositionTemplate& compositionTemplate) {
    const QString purpose = QStringLiteral("Load pictures from anywhere");
    const auto composition = compositionTemplate.composition();
    if (!composition || !loadsPictures(*composition->rootPatch())) return {purpose, {}};
    const QVariantList content{compositionTemplate.rootValueForKey("rootPatch"),
                               compositionTemplate.rootValueForKey("inputParameters").toMap()};
    const QByteArray digest =
        QCryptographicHash::hash(writePropertyList(content).valueOr({}), QCryptographicHash::Sha256);
    return {purpose,
            QStringLiteral("%1 (%2)").arg(compositionTemplate.compositionIdentifier(), digest.toHex().left(16))};
}

Reach pictureReachOf(HYCompositionTemplate& compositionTemplate) {
    if (!compositionTemplate.isFromDocument) return readReach(compositionTemplate);
    // Renderers ask again and again, and what a show has brought stays as it is.
    static std::mutex mutex;
    static auto& known = *new QHash<QString, Reach>;
    std::lock_guard lock(mutex);
    const QString key = compositionTemplate.identifier;
    if (const auto found = known.constFind(key); found != known.constEnd()) return *found;
    return *known.insert(key, readReach(compositionTemplate));
}

} // namespace vela
