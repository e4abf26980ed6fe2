#include "platform/composition/OutsideCalls.h"

#include <mutex>
#include <utility>

namespace vela {

namespace {

thread_local bool isAllowedHere = false;
thread_local const OutsideCalls::Report* reportHere = nullptr;
thread_local const OutsideCalls::Meaning* meaningHere = nullptr;
thread_local const std::function<bool()>* mayLoadPictures = nullptr;
std::mutex serverMutex;
auto& server = *new OutsideCalls::OwnServer;

} // namespace

OutsideCalls::OutsideCalls(bool areAllowed, const Report* report, const Meaning* meaning)
    : wereAllowed_(std::exchange(isAllowedHere, areAllowed)),
      reportBefore_(std::exchange(reportHere, report)),
      meaningBefore_(std::exchange(meaningHere, meaning)) {}

OutsideCalls::~OutsideCalls() {
    isAllowedHere = wereAllowed_;
    reportHere = reportBefore_;
    meaningHere = meaningBefore_;
}

OutsideCalls::Report OutsideCalls::report() {
    return reportHere ? *reportHere : [](const QString&, const QString&) {};
}

QString OutsideCalls::meantBy(const QString& address) {
    return meaningHere ? (*meaningHere)(address) : address;
}

bool OutsideCalls::areAllowed() {
    return isAllowedHere;
}

OutsideCalls::OwnServer OutsideCalls::ownServer() {
    std::lock_guard lock(serverMutex);
    return server;
}

void OutsideCalls::setOwnServer(const OwnServer& own) {
    std::lock_guard lock(serverMutex);
    server = own;
}

PictureLoading::PictureLoading(const std::function<bool()>& isAllowed)
    : before_(std::exchange(mayLoadPictures, &isAllowed)) {}

PictureLoading::~PictureLoading() {
    mayLoadPictures = before_;
}

bool PictureLoading::isAllowed() {
    return mayLoadPictures && (*mayLoadPictures)();
}

} // namespace vela
