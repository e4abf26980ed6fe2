#pragma once

#include "app/kinds/social/source/services/HYSocialSourceServiceFacebook.h"
#include "platform/threads/ValueStream.h"

namespace vela {

struct FacebookTargetItem {
    using Target = HYSocialSourceServiceFacebook::Configuration::Target;
    QString title;                // null for a separator
    std::optional<Target> target; // an empty text stands for the id that the user types
    bool isEnabled = false;
};
using FacebookTargetMenu = QList<FacebookTargetItem>;

// What the account offers for that kind of content, and "Custom ID" last; on the main queue. A failure is shown in the
// menu or an alert. After one of the network another menu follows when that is back.
ValueStream<FacebookTargetMenu> fetchTargetsForContentType(HYSocialSourceServiceFacebook::Configuration::Kind kind,
                                                           const NMFacebookUserAccount& account);

} // namespace vela
