#pragma once

#include <QVariantMap>

namespace vela {

class HYProtocolRenderer;
class HYSource;

// The files of the show that a source's filter or composition has in its inputs. They are stored by their identifiers,
// beside the values: the path of the show's own copy is another one at each opening.
void storeFileInputs(const HYProtocolRenderer& renderer, QVariantMap& record);
void restoreFileInputs(HYProtocolRenderer& renderer, const QVariantMap& record, const HYSource& owner);
void addFileInputsToSavingDependencies(const HYProtocolRenderer& renderer, QVariantMap& dependencies);

} // namespace vela
