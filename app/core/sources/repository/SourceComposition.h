#pragma once

#include "platform/object/Value.h"

namespace vela {

class HYProtocolRenderer;
class HYSource;
class HYSourceRepository;

// Names the composition of a source or, with one, a filter of it. By identifiers, so that undo finds it after the
// source was deleted and made anew.
struct SourceComposition {
    // `live` is one of the two; `owner` is the source of a composition, and isn't asked for a filter.
    static SourceComposition of(const HYProtocolRenderer& live, const Ref<HYSource>& owner);
    Ref<HYProtocolRenderer> in(const HYSourceRepository& repository) const;

    QString source, filter;
};

} // namespace vela
