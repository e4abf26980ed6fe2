#include "app/core/outputs/providers/MixDeletion.h"

#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/outputs/providers/HYAudioProvider.h"
#include "app/core/show/Show.h"
#include "app/core/undo/HYUndoManager.h"

namespace vela {

namespace {

void registerStep(const Ref<Show>& show, std::function<void(const Ref<Show>&)> step) {
    const auto undo = show->undoManager();
    if (!undo) return;
    undo->registerUndo(show->audioMixer, [weak = Weak<Show>(show), step = std::move(step)](HYAudioGraph&) {
        if (const auto present = weak.lock()) step(present);
    });
    undo->setActionName(QStringLiteral("Delete Audio Mix"));
}

void bringBack(const Ref<Show>& show, const QVariantMap& record) {
    const auto mix = show->audioMixer->createMix();
    if (!mix) return; // there are too many by now
    mix->restoreFromDictionaryRepresentation(record);
    registerStep(show, [identifier = mix->identifier()](const Ref<Show>& present) {
        deleteMix(present, present->audioMixer->configurationForIdentifier(identifier));
    });
}

} // namespace

bool deleteMix(const Ref<Show>& show, const Ref<HYAudioMixConfiguration>& mix) {
    if (!mix || mix->isMasterMixConfiguration()) return false;
    const QVariantMap record = mix->dictionaryRepresentation();
    // First, so that undo has the mix again when they choose it.
    for (const auto& user : HYAudioProvider::usersOf(*mix)) user->changeWithUndo([&] { user->selectUsualMix(); });
    if (!show->audioMixer->destroyMixConfiguration(mix)) return false;
    registerStep(show, [record](const Ref<Show>& present) { bringBack(present, record); });
    return true;
}

} // namespace vela
