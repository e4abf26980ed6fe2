#include "app/core/sources/base/InputUndo.h"

#include "app/core/show/Show.h"
#include "app/core/sources/base/InputRecords.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/core/sources/repository/SourceComposition.h"
#include "app/core/undo/HYUndoManager.h"
#include "platform/data/Bundle.h"
#include "platform/object/NotificationCenter.h"

namespace vela {

InputState InputState::of(const HYProtocolRenderer& renderer, const QString& key) {
    return of(renderer, key, renderer.input(key));
}

InputState InputState::of(const HYProtocolRenderer& renderer, const QString& key, const InputContent& content) {
    return {content.file ? QVariant() : content.value, storedSource(renderer, key, content.source), content.file};
}

void InputState::giveTo(HYProtocolRenderer& renderer, const QString& key, const Ref<Show>& show) const {
    if (renderer.ports().role(key) == InputRole::Source) return restoreSource(renderer, key, source, sourcesOf(show));
    renderer.setInput({.value = value, .file = file}, key);
}

InputUndo::InputUndo(const Ref<Show>& show, const Ref<HYSource>& edited, const Ref<HYProtocolRenderer>& live)
    : InputUndo(
          [show = Weak<Show>(show), live = SourceComposition::of(*live, edited)] {
              const auto find = [live](const Show& show) { return live.in(*show.sourceRepository); };
              return Place{show, live.source + '/' + live.filter, find};
          },
          1000) {}

static Ref<HYProtocolRenderer> compositionAt(const InputUndo::Place& place) {
    const auto show = place.show.lock();
    return show ? place.find(*show) : nullptr;
}

void InputUndo::didEdit(const QString& key, const InputState& before, bool goesOn) {
    const Place place = place_();
    const auto edited = compositionAt(place);
    if (!edited) return;
    if (const auto begun = begun_.find(key); begun != begun_.end()) {
        const auto now = InputState::of(*edited, key);
        if (!ChangesFromElsewhere::areOvertaking() || now == begun->state) return;
        *begun = {now, begun->isOvertaken || before != begun->state};
    }
    if (!goesOn && InputState::of(*edited, key) == before) return;
    const auto show = place.show.lock();
    if (const auto manager = show->undoManager(); manager && (manager->isUndoing() || manager->isRedoing())) return;
    const auto exchange = [place](const QString& thing, const QVariant& state) {
        const auto found = compositionAt(place);
        if (!found) return state;
        const QString key = thing.sliced(place.name.size() + 1);
        const auto had = InputState::of(*found, key);
        state.value<InputState>().giveTo(*found, key, place.show.lock());
        tellEditors(*found, key);
        return QVariant::fromValue(had);
    };
    const InputRole role = edited->ports().role(key);
    const bool isSource = role == InputRole::Source, isDragged = !isSource && role != InputRole::File;
    if (!isDragged) steps_.finishStep();
    steps_.didEdit(
        show->undo, place.name + '/' + key, QVariant::fromValue(before), exchange,
        Bundle::main().localizedString(isSource ? "Change Source" : "UndoActionSettingValueChange", {}, "Layers"));
    if (!isDragged) steps_.finishStep();
}

bool InputUndo::beginStep(const QString& key) {
    const auto edited = compositionAt(place_());
    if (!edited || !edited->inputKeys().contains(key) || begun_.contains(key)) return false;
    begun_.insert(key, {InputState::of(*edited, key)});
    return true;
}

void InputUndo::endStep(const QString& key) {
    if (!begun_.contains(key)) return;
    const Begun begun = begun_.take(key);
    steps_.finishStep();
    didEdit(key, begun.state, begun.isOvertaken);
    steps_.finishStep();
    const auto edited = compositionAt(place_());
    if (!begun.isOvertaken || !edited || InputState::of(*edited, key) != begun.state) return;
    const ChangesFromElsewhere later; // undo says so, and doesn't take back the step before it
    didEdit(key, begun.state, true);
}

void tellEditors(HYProtocolRenderer& live, const QString& key) {
    NotificationCenter::shared().post(InputDidChangeElsewhere, &live, {{ChangedInputKey, key}});
}

} // namespace vela
