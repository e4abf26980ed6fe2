#pragma once

#include <QString>

namespace vela {

class Object;

// Whether the template's categories, name, tagline or description have the text, whatever its case and accents.
bool templateMatchesSearch(const Object& entry, const QString& search);

} // namespace vela
