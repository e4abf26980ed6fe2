#pragma once

#include "app/base/shell/events/Troubles.h"

namespace vela {

class NMAccount;

// What keeps an account from being used, with the way out. It has no text for one that is good as far as anybody knows.
// Null stands for one that isn't there: of `service`, or the one that was chosen.
Trouble troubleWithAccount(const Ref<NMAccount>& account, const QString& service = {});

} // namespace vela
