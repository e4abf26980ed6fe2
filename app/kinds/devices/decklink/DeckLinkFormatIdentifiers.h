#pragma once

#include "platform/vendors/decklink/DeckLinkFormats.h"

namespace vela {

// The text under which a card's format is stored; empty for none.
QString deckLinkFormatIdentifier(const FormatRef& format);
// Null when none of them has it.
FormatRef deckLinkFormatWithIdentifier(const QString& identifier, const QList<FormatRef>& formats);

} // namespace vela
