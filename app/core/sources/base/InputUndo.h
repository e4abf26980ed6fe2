#pragma once

#include "app/core/sources/repository/SourceComposition.h"
#include "app/core/undo/EditUndo.h"

#include <map>

namespace vela {

class HYFileReference;
class HYProtocolRenderer;
class ServiceAccount;
class Show;

// What an input of a composition has: a source, as shows store it, or a value with the file or account that it stands
// for.
struct InputState {
    QVariant value;
    QString source;
    Ref<HYFileReference> file;
    Ref<ServiceAccount> account;

    static InputState of(const HYProtocolRenderer& renderer, const QString& key);
    void giveTo(HYProtocolRenderer& renderer, const QString& key, const Ref<Show>& show) const;
    bool operator==(const InputState& other) const = default;
};

// Makes steps of undo of what changes the inputs of a source's composition, or of one of its filters. Main thread.
class InputUndo {
public:
    // `live` is the composition of `edited`, or a filter.
    InputUndo(const Ref<Show>& show, const Ref<HYSource>& edited, const Ref<HYProtocolRenderer>& live);

    // Registers the edit that an input has just had; it was in the state `before`. Edits of one input are one step
    // until a second has passed without any.
    void didEdit(const QString& key, const InputState& before);

private:
    const Weak<Show> show_;
    const SourceComposition live_;
    std::map<QString, EditUndo> steps_; // by input
};

// Posted by a live renderer, with the key of an input that undo or remote control has changed, for editors that are
// open.
inline const QString InputDidChangeElsewhere = QStringLiteral("VelaInputDidChangeElsewhere"),
                     ChangedInputKey = QStringLiteral("inputKey");
void tellEditors(HYProtocolRenderer& live, const QString& key);

} // namespace vela
