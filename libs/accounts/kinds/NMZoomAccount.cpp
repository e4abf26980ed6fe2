#include "libs/accounts/kinds/NMZoomAccount.h"

#include "libs/accounts/web/Answers.h"

namespace vela {

static const bool registered = addAccountClass<NMZoomAccount>("NMZoomAccount");

QString NMZoomAccount::profileUrlString() const {
    return serviceAddress("web", "/profile");
}

void NMZoomAccount::setup() {
    removeLegacyTokenEntries();
    NMAccount::setup();
}

bool NMZoomAccount::isSameUser(const NMAccount& other) const {
    return areEqualTexts(identifier, other.identifier);
}

QStringList NMZoomAccount::permissions() {
    return {"pages_manage_posts", "publish_video",   "user_videos",
            "publish_to_groups",  "pages_show_list", "pages_read_engagement"};
}

} // namespace vela
