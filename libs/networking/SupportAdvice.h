#pragma once

#include <QString>

namespace vela {

// The sentence with the address of the maker's support in the place of "%1". Empty while the deployment names
// placeholders: nobody would read that mail.
QString supportAdvice(const QString& sentence);

} // namespace vela
