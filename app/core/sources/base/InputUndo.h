#pragma once

#include "app/core/rendering/compositions/HYProtocolRenderer.h"
#include "app/core/undo/EditUndo.h"

namespace vela {

class HYSource;
class Show;

// What an input has, as undo keeps it: the source as shows store it, since that may be deleted and made anew.
struct InputState {
    QVariant value;
    QString source;
    Ref<HYFileReference> file; // wherever it is

    static InputState of(const HYProtocolRenderer& renderer, const QString& key);
    // For what the input had.
    static InputState of(const HYProtocolRenderer& renderer, const QString& key, const InputContent& content);
    void giveTo(HYProtocolRenderer& renderer, const QString& key, const Ref<Show>& show) const;
    bool operator==(const InputState& other) const = default;
};

// Makes steps of undo of what changes the inputs of a composition that a show has: of a variant, a source or a filter.
// Main thread.
class InputUndo {
public:
    // Finds the composition anew each time, since it may have been deleted and have come back.
    struct Place {
        Weak<Show> show;
        QString name; // no other composition of the show has it
        std::function<Ref<HYProtocolRenderer>(const Show& show)> find;
    };
    // Edits of one input are one step until `pause` milliseconds have passed without any, and so are those of several
    // within 0.2 s, as in a drag.
    InputUndo(std::function<Place()> place, int pause) : place_(std::move(place)), steps_(pause, 200) {}
    // `live` is the composition of the source `edited`, or a filter.
    InputUndo(const Ref<Show>& show, const Ref<HYSource>& edited, const Ref<HYProtocolRenderer>& live);

    // Registers the edit that an input has just had; it was in the state `before`. Undo itself makes none. What
    // `goesOn` has still to change by itself, and is taken back with this turn.
    void didEdit(const QString& key, const InputState& before, bool goesOn = false);
    // All edits of that input between the two are a step of their own, however long they take; none if it has what it
    // had. What somebody elsewhere writes meanwhile stays. The first answers false when there is no such input, or if
    // it has begun.
    bool beginStep(const QString& key);
    void endStep(const QString& key);
    // The next edit begins another step.
    void finishStep() { steps_.finishStep(); }

private:
    struct Begun {
        InputState state;         // from before the step, or what somebody elsewhere has written since
        bool isOvertaken = false; // something was edited here before that
    };

    const std::function<Place()> place_;
    EditUndo steps_;
    QHash<QString, Begun> begun_;
};

// Posted by a live renderer, with the key of an input that undo or remote control has changed, for editors that are
// open.
inline const QString InputDidChangeElsewhere = QStringLiteral("VelaInputDidChangeElsewhere"),
                     ChangedInputKey = QStringLiteral("inputKey");
void tellEditors(HYProtocolRenderer& live, const QString& key);

} // namespace vela
