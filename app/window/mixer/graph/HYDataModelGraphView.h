#pragma once

#include <QWidget>
#include <functional>
#include <memory>

class QScrollArea;

namespace vela {

class Show;

// Lists what feeds a show, where it goes and how its mixes are set. It changes nothing, and shows each group as it was
// when that was opened.
class HYDataModelGraphView : public QWidget {
public:
    enum class SelectionType { All, AudioOnly };
    // `refresh` is what the button does.
    HYDataModelGraphView(const std::shared_ptr<Show>& show, std::function<void()> refresh);

private:
    void showEntries(SelectionType filter);

    const std::weak_ptr<Show> show_;
    QScrollArea* const entries_;
};

} // namespace vela
