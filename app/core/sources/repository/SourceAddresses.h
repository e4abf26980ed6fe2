#pragma once

#include "app/core/rendering/compositions/HYProtocolRenderer.h"

namespace vela {

class Show;

// Finds what remote control names by `identifierWithDocument`: the number of a show, a hyphen, and the identifier of a
// source. Any number will do, and none: shows of one origin have the same sources, and scripts and surfaces may know
// them by the number that one of the others has.
HYProtocolRenderer::SourceLookup addressedSourcesOf(const Ref<Show>& show);

// Gives a renderer of the show what remote control has sent for its inputs. Files are named by their paths; they
// stay where they are, and are saved with the show.
void applySentInputValues(HYProtocolRenderer& renderer, QVariantMap values, const Ref<Show>& show);

} // namespace vela
