#include "app/core/document/ShowTroubles.h"

#include "app/core/show/HYShowController.h"
#include "app/core/show/Show.h"
#include "app/core/sources/repository/HYSourceRepository.h"

namespace vela {

QList<NamedTrouble> troublesOfShow(const Show& show) {
    QList<NamedTrouble> found;
    const auto add = [&](const QString& name, const Ref<Troubles>& troubles) {
        for (const Trouble& trouble : troubles->shown())
            if (trouble.weight != Trouble::Weight::Note) found.append({name, trouble});
    };
    add({}, show.showController->troubles);
    for (const auto& source : show.sourceRepository->sources())
        if (!source->troubles->isEmpty() && !show.sourceRepository->uses.uses(source).isEmpty())
            add(source->name(), source->troubles);
    return found;
}

} // namespace vela
