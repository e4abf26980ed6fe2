#pragma once

#include <QString>

namespace vela {

// Tells somebody who looks for the word in a list that doesn't have it where else it is. Empty for an unknown word.
QString whereToLookFor(const QString& word);

} // namespace vela
