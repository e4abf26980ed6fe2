#pragma once

#include "app/base/shell/events/Troubles.h"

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

} // namespace vela
