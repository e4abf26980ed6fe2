#pragma once

#include <QVariantMap>

namespace vela {

// What an input is called for users: the label that the composition gives it, else one made of its name. `attributes`
// are the composition's.
QString labelStringForInputKey(const QString& inputKey, const QVariantMap& attributes);
// The latter alone: "hyGroup_Text__big_title_TypeMultiline" is "big title".
QString cleanedUpLabelStringForInputKey(const QString& inputKey, const QVariantMap& attributes);
// The group under which editors show the input; "Parameters" for one that tells of none.
QString groupNameFromInputKey(const QString& inputKey);

} // namespace vela
