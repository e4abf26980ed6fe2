#pragma once

#include "app/core/sources/repository/SourceUses.h"
#include "platform/ui/ViewController.h"

namespace vela {

// Lists sources, each with the places that use it.
class HYSourceUsesListViewController : public ViewController {
public:
    explicit HYSourceUsesListViewController(QList<SourceUses::UsedSource> sources) : sources_(std::move(sources)) {}

protected:
    QWidget* loadView() override;

private:
    const QList<SourceUses::UsedSource> sources_;
};

// Shows the list in an alert, and answers whether the sources are to go all the same.
bool confirmRemovalOfUsedSources(const QList<SourceUses::UsedSource>& sources);

} // namespace vela
