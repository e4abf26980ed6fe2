#include "app/core/sources/repository/SourceAddresses.h"

#include "app/core/interfaces/LayerProvidedSources.h"
#include "app/core/sources/base/InputRecords.h"

#include <QRegularExpression>

namespace vela {

// An identifier may begin with digits, too, so each is first looked for as it is.
HYProtocolRenderer::SourceLookup addressedSourcesOf(const Ref<Show>& show) {
    return [find = sourcesOf(show)](QString address) -> Ref<RenderedSource> {
        static const QRegularExpression number(QStringLiteral("^\\d+-"));
        for (qsizetype length = 1; length > 0; address.remove(0, length)) {
            if (auto source = find(address)) return source;
            auto* provided = LayerProvidedSources::shared();
            if (auto source = provided ? provided->sourceWithIdentifier(address) : nullptr) return source;
            length = number.match(address).capturedLength();
        }
        return nullptr;
    };
}

} // namespace vela
