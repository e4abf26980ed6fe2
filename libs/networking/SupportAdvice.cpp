#include "libs/networking/SupportAdvice.h"

#include "libs/networking/WebAddresses.h"
#include "platform/data/Bundle.h"

namespace vela {

QString supportAdvice(const QString& sentence) {
    return hasMakersServers() ? sentence.arg(Bundle::main().information("NMSupportAddress").toString()) : QString();
}

} // namespace vela
