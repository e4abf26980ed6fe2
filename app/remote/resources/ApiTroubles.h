#pragma once

#include "app/core/document/ShowTroubles.h"
#include "app/core/show/Show.h"

namespace vela {

// As remote control tells it, under "troubles".
inline QVariantMap apiTrouble(const QString& text, const Trouble& trouble) {
    return {{"text", text},
            {"weight", QStringList{"note", "warning", "error"}.value(int(trouble.weight))},
            {"advice", trouble.advice}};
}

inline QVariantList apiTroubles(const Troubles& troubles) {
    QVariantList list;
    for (const Trouble& trouble : troubles.shown()) list.append(apiTrouble(trouble.text, trouble));
    return list;
}

inline QVariantList apiTroubles(const NamedTroubles& troubles) {
    QVariantList list;
    for (const NamedTrouble& one : troubles) list.append(apiTrouble(one.text(), one.trouble));
    return list;
}

inline QVariantList apiTroubles(const Show& show) {
    const auto record = show.attachment<ShowTroubles>();
    return record ? apiTroubles(record->shown()) : QVariantList();
}

} // namespace vela
