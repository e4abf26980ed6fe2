#include "libs/accounts/kinds/NMYoutubeAccount.h"

#include "libs/accounts/web/Answers.h"

namespace vela {

static const bool registered = addAccountClass<NMYoutubeAccount>("NMYoutubeAccount");

QString NMYoutubeAccount::profileUrlString() const {
    return serviceAddress("web", "/account");
}

bool NMYoutubeAccount::isSameUser(const NMAccount& other) const {
    return areEqualTexts(identifier, other.identifier);
}

} // namespace vela
