#pragma once

#include "app/core/sources/repository/SourceUses.h"
#include "platform/threads/Queue.h"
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

// Shows the list in an alert, and goes on when the sources are to go all the same.
void confirmRemovalOfUsedSources(const QList<SourceUses::UsedSource>& sources, const Block& remove);

} // namespace vela
