#pragma once

#include "app/core/rendering/compositions/HYProtocolRenderer.h"

namespace vela {

class Show;

// What a user has chosen for the inputs of a renderer as shows, copies and undo have it. Values stand in the renderer's
// `propertyListFromInputValues`.

// ---- Sources: by their identifiers, and an input's own default as HYVideoSourceInputKeyDefaultValue.

// Empty when nothing is chosen for the input.
QString storedSource(const HYProtocolRenderer& renderer, const QString& inputKey);
// The same for what the input had, or will have.
QString storedSource(const HYProtocolRenderer& renderer, const QString& inputKey, const Ref<RenderedSource>& source);
QVariantMap storedSources(const HYProtocolRenderer& renderer);
// Chooses what was stored. A source that `find` doesn't know stays the choice: the input then has a stand-in with its
// identifier, without picture or sound, until it gets another one.
void restoreSource(HYProtocolRenderer& renderer, const QString& inputKey, const QString& stored,
                   const HYProtocolRenderer::SourceLookup& find);
// Leaves the inputs alone of which `stored` tells nothing.
void restoreSources(HYProtocolRenderer& renderer, const QVariantMap& stored,
                    const HYProtocolRenderer::SourceLookup& find);
// In the record of a source that a composition draws, for its composition.
inline const QString compositionSourcesKey = QStringLiteral("compositionVideoSourceIndentifiers");
// Those of the show; none without one.
HYProtocolRenderer::SourceLookup sourcesOf(const Ref<Show>& show);

// ---- Files of the show: by their identifiers, since the path of the show's own copy is another one at each opening.

QVariantMap storedFiles(const HYProtocolRenderer& renderer);
void restoreFiles(HYProtocolRenderer& renderer, const QVariantMap& stored, const Ref<Show>& show);
// The files themselves, for another show. What is copied or dragged has the list under this key.
QVariantList filesForPasteboard(const HYProtocolRenderer& renderer);
inline const QString inputFilesKey = QStringLiteral("inputFileReferencesDehydrated");

// ---- Both

void addInputsToSavingDependencies(const HYProtocolRenderer& renderer, QVariantMap& dependencies);

// The data of what only stands for a source, as compositions are told: a switcher passes over such an input.
inline const QVariantMap placeholderData{{QStringLiteral("isPlaceholder"), true}};

} // namespace vela
