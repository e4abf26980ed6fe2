#include "libs/accounts/services/NMSingularLiveNetworkService.h"

namespace vela {

namespace {

const bool registered = addNetworkService<NMSingularLiveNetworkService>(NMWebServiceProvider::singularLive);

} // namespace

void NMSingularLiveNetworkService::requestAccessTokenWith(const QString&, bool) {
    report(ReportText::preparationFailed + methodText("requestAccessTokenWith"));
}

} // namespace vela
