#pragma once

namespace vela {

class HYRenderingEngineManager;
class Menu;

// Fills the menu anew with an item for each card, which chooses it.
void updateRendererSubmenu(Menu& menu, HYRenderingEngineManager& manager);
// Warns of a card that is known to be too slow, unless the user wants to hear no more of it.
void validateGPU(HYRenderingEngineManager& manager);

} // namespace vela
