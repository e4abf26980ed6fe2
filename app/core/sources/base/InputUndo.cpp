#include "app/core/sources/base/InputUndo.h"

#include "app/core/rendering/compositions/HYProtocolRenderer.h"
#include "app/core/show/Show.h"
#include "app/core/sources/base/InputRecords.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/core/undo/DocumentUndo.h"
#include "platform/data/Bundle.h"
#include "platform/object/NotificationCenter.h"

namespace vela {

InputState InputState::of(const HYProtocolRenderer& renderer, const QString& key) {
    if (renderer.ports().role(key) == InputRole::Source) return {.source = storedSource(renderer, key)};
    return {.value = renderer.valueForInputKey(key),
            .file = renderer.fileReferenceForInputKey(key),
            .account = renderer.accountForInputKey(key)};
}

void InputState::giveTo(HYProtocolRenderer& renderer, const QString& key, const Ref<Show>& show) const {
    const InputRole role = renderer.ports().role(key);
    if (role == InputRole::Source) return restoreSource(renderer, key, source, sourcesOf(show));
    if (role == InputRole::File) renderer.setFileReference(file, key);
    if (role == InputRole::Account) renderer.setAccount(account, key);
    renderer.setValue(value, key);
}

InputUndo::InputUndo(const Ref<Show>& show, const Ref<HYSource>& edited, const Ref<HYProtocolRenderer>& live)
    : show_(show), live_(SourceComposition::of(*live, edited)) {}

void InputUndo::didEdit(const QString& key, const InputState& before) {
    const auto show = show_.lock();
    const auto edited = show ? live_.in(*show->sourceRepository) : nullptr;
    if (!edited || InputState::of(*edited, key) == before) return;
    const auto exchange = [weak = show_, live = live_, key](const QString&, const QVariant& state) {
        const auto show = weak.lock();
        const auto found = show ? live.in(*show->sourceRepository) : nullptr;
        if (!found) return state;
        const auto had = InputState::of(*found, key);
        state.value<InputState>().giveTo(*found, key, show);
        tellEditors(*found, key);
        return QVariant::fromValue(had);
    };
    steps_.try_emplace(key, 1000).first->second.didEdit(
        show->undo, live_.source + '/' + live_.filter + '/' + key, QVariant::fromValue(before), exchange,
        Bundle::main().localizedString("UndoActionSettingValueChange", {}, "Layers"));
}

void tellEditors(HYProtocolRenderer& live, const QString& key) {
    NotificationCenter::shared().post(InputDidChangeElsewhere, &live, {{ChangedInputKey, key}});
}

} // namespace vela
