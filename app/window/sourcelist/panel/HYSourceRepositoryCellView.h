#pragma once

#include "app/window/sourcelist/panel/HYSourceRepositoryCellViewDelegate.h"
#include "app/window/sourcelist/panel/SourcePanelCell.h"

namespace vela {

class Button;
class Card;
class CardWell;
class HYSource;
class HYSourceRepositoryFilterTableView;
class SourcePicture;

// The card of a source: its picture in the frame of its tally, its name, its filters or else its summary, and below
// them its settings.
class HYSourceRepositoryCellView : public SourcePanelCell {
    Q_OBJECT
public:
    explicit HYSourceRepositoryCellView(QWidget* parent = nullptr);
    // With the gap above it, in a list of that width. The settings may be null.
    static int rowHeight(const HYSource& source, const QWidget* settings, int width);

    Weak<HYSourceRepositoryCellViewDelegate> delegate;
    const Ref<HYSource>& source() const { return source_; }
    void setSource(const Ref<HYSource>& source);
    // Shows a view that stays its controller's. Null for none.
    void setSettingsView(QWidget* settings);
    QWidget* filterButtonView() const;

protected:
    Label* nameLabel() const override { return name_; }
    void rename(const QString& name) override;
    void selectionDidChange() override;
    void prepareForReuse() override;
    void mouseInsideDidChange() override { layOut(); }
    void resizeEvent(QResizeEvent*) override { layOut(); }

private:
    static int headHeight(const HYSource& source);
    void updateFiltersTable();
    void layOut();

    Ref<HYSource> source_;
    Card* const card_;
    SourcePicture* const picture_;
    Label *const name_, *const secondLine_;
    Button *const disclosureButton_, *const addFilterButton_, *const expandFiltersButton_;
    HYSourceRepositoryFilterTableView* const filterTableView_;
    CardWell* const settingsContainer_;
    QPointer<QWidget> settings_;
};

} // namespace vela
