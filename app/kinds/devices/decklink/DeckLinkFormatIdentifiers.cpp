#include "app/kinds/devices/decklink/DeckLinkFormatIdentifiers.h"

#include "app/kinds/devices/CaptureFormats.h"

namespace vela {

QString deckLinkFormatIdentifier(const FormatRef& format) {
    return format ? formatIdentifier(*format, deckLinkFrameRate(*format)) : QString();
}

FormatRef deckLinkFormatWithIdentifier(const QString& identifier, const QList<FormatRef>& formats) {
    const auto found = std::ranges::find(formats, identifier, deckLinkFormatIdentifier);
    return found != formats.end() ? *found : nullptr;
}

} // namespace vela
