#pragma once

#include "platform/threads/Queue.h"
#include "platform/ui/ViewController.h"

namespace vela {

class HYLayerTemplate;
class Menu;
class Picker;
class Popover;
class Show;
struct PickerItem;

// The list from which layers are added to a show: all kinds by category, favourites first, with a search. Its context
// menu inserts at other places, exports and reveals; rows can be dragged onto the stack.
class HYLayerRepositoryViewController : public ViewController {
public:
    explicit HYLayerRepositoryViewController(const Weak<Show>& show) : show_(show) {}

    // After each insertion, and when a drag begins.
    Block closePopover = [] {};

    // For the selected row; null without one.
    Menu* newMenu();

protected:
    QWidget* loadView() override;

private:
    using Template = Ref<HYLayerTemplate>;
    enum class Place { AboveSelected, BelowSelected, Top, Bottom };

    void addFooter();
    void updateItems();
    PickerItem itemFor(const Template& layerTemplate) const;
    void insert(const Template& layerTemplate, Place place);
    void toggleFavorite(const Template& layerTemplate);
    void showInfo(const Template& layerTemplate, const QRect& button);
    void downloadButtonPressed(const Template& layerTemplate);
    void drag(const Template& layerTemplate);
    void exportLayerTemplate(const Template& layerTemplate);
    void importLayerTemplates();

    const Weak<Show> show_;
    Picker* picker_ = nullptr;
    Ref<Popover> infoPopover_;
    QHash<const HYLayerTemplate*, double> downloads_; // how far they are
    std::vector<Token> tokens_;
};

} // namespace vela
