// Comments as compositions get them.
#pragma once

#include "app/core/rendering/compositions/LatestComments.h"

#include <QVariantMap>

namespace vela::testing {

// What lists get when these have come, one a second.
inline QVariantMap latestComments(QVariantList comments) {
    for (int i = 0; i < comments.size(); ++i) {
        QVariantMap comment = comments[i].toMap();
        comment["Received"] = i + 1.0;
        comments[i] = comment;
    }
    return {{"Latest", comments}, {"Total", comments.size()}};
}

} // namespace vela::testing
