#pragma once

#include <QStringList>
#include <optional>

// Copies values and sources from one variant to others of the same template, as text on the desktop's clipboard.
// Without a list of inputs all count. Main thread.

namespace vela {

class HYVideoLayerSetting;

void copyAttributesToPasteboard(const HYVideoLayerSetting& setting, const std::optional<QStringList>& inputKeys = {},
                                const QString& groupName = {});
bool canPasteAttributesFromPastboard(const HYVideoLayerSetting& setting);
// Empty when no group was copied, or nothing that fits.
QString attributeGroupFromPastboard(const HYVideoLayerSetting& setting);
// Sources that the variant's show does not have are passed over.
void pasteAttributesFromPastboard(HYVideoLayerSetting& setting, const std::optional<QStringList>& inputKeys = {});

} // namespace vela
