#pragma once

class QWidget;

namespace vela {

class HYSourceRepositoryCellView;

// Does what the user asks of the filters of a cell's source. Indexes count its filters.
class HYSourceRepositoryCellViewDelegate {
public:
    virtual ~HYSourceRepositoryCellViewDelegate() = default;
    virtual void cellViewAddFilter(HYSourceRepositoryCellView& cell) = 0;
    virtual void cellViewConfigureFilter(HYSourceRepositoryCellView& cell, int index, QWidget* anchor) = 0;
    virtual void cellViewRemoveFilter(HYSourceRepositoryCellView& cell, int index) = 0;
    virtual void cellViewMoveFilter(HYSourceRepositoryCellView& cell, int from, int to) = 0;
    virtual void cellViewCopyFiltersAPIEndpoint(HYSourceRepositoryCellView& cell, int index) = 0;
};

} // namespace vela
