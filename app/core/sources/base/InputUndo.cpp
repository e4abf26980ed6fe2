#include "app/core/sources/base/InputUndo.h"

#include "app/core/rendering/compositions/HYProtocolRenderer.h"
#include "app/core/show/Show.h"
#include "app/core/sources/HYSource.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/core/undo/DocumentUndo.h"
#include "platform/data/Bundle.h"
#include "platform/object/NotificationCenter.h"

namespace vela {

InputState InputState::of(const HYProtocolRenderer& renderer, const QString& key) {
    if (renderer.ports().sourceInputKeys.contains(key)) return {.source = renderer.sourceForInputKey(key)};
    return {.value = renderer.valueForInputKey(key),
            .file = renderer.fileReferenceForInputKey(key),
            .account = renderer.accountForInputKey(key)};
}

void InputState::giveTo(HYProtocolRenderer& renderer, const QString& key) const {
    const auto& ports = renderer.ports();
    if (ports.sourceInputKeys.contains(key)) return void(renderer.setSource(source.lock(), key));
    if (ports.fileReferenceInputKeys.contains(key)) renderer.setFileReference(file, key);
    if (ports.accountInputKeys.contains(key)) renderer.setAccount(account, key);
    renderer.setValue(value, key);
}

bool InputState::operator==(const InputState& other) const {
    return value == other.value && source.lock() == other.source.lock() && file == other.file &&
           account == other.account;
}

// A source that was deleted comes back as another object, a filter as the same.
static std::function<Ref<HYProtocolRenderer>()> finderOf(const Ref<Show>& show, const Ref<HYSource>& edited,
                                                         const Ref<HYProtocolRenderer>& live) {
    if (!edited || edited->composition() != live)
        return [weak = Weak<HYProtocolRenderer>(live)] { return weak.lock(); };
    return [weak = Weak<Show>(show), identifier = edited->identifier()]() -> Ref<HYProtocolRenderer> {
        const auto owner = weak.lock();
        const auto found = owner ? owner->sourceRepository->sourceForIdentifier(identifier) : nullptr;
        return found ? found->composition() : nullptr;
    };
}

InputUndo::InputUndo(const Ref<Show>& show, const Ref<HYSource>& edited, const Ref<HYProtocolRenderer>& live)
    : show_(show),
      findLive_(finderOf(show, edited, live)),
      owner_(edited && edited->composition() == live ? edited->identifier() : QString::number(quintptr(live.get()))) {}

void InputUndo::didEdit(const QString& key, const InputState& before) {
    const auto show = show_.lock();
    const auto edited = findLive_();
    if (!show || !edited || InputState::of(*edited, key) == before) return;
    const auto exchange = [find = findLive_, key](const QString&, const QVariant& state) {
        const auto live = find();
        if (!live) return state;
        const auto had = InputState::of(*live, key);
        state.value<InputState>().giveTo(*live, key);
        tellEditors(*live, key);
        return QVariant::fromValue(had);
    };
    steps_.try_emplace(key, 1000).first->second.didEdit(
        show->undo, owner_ + '/' + key, QVariant::fromValue(before), exchange,
        Bundle::main().localizedString("UndoActionSettingValueChange", {}, "Layers"));
}

void tellEditors(HYProtocolRenderer& live, const QString& key) {
    NotificationCenter::shared().post(InputDidChangeElsewhere, &live, {{ChangedInputKey, key}});
}

} // namespace vela
