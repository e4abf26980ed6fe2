#include "platform/vendors/ndi/NDIRuntime.h"

#include "platform/capture/SharedBackEnd.h"
#include "platform/data/UserDefaults.h"
#include "platform/vendors/ndi/NDILibrary.h"
#include "platform/vendors/ndi/NDIStandIn.h"

namespace vela {

std::shared_ptr<NDIRuntime> NDIRuntime::shared() {
    return SharedBackEnd<NDIRuntime>::get([] {
        static const auto& own = *new std::shared_ptr<NDIRuntime>(
            UserDefaults::standard().boolValue(NDIStandInKey) ? std::make_shared<NDIStandIn>() : NDILibrary::load());
        return own;
    });
}

void NDIRuntime::setShared(std::shared_ptr<NDIRuntime> runtime) {
    SharedBackEnd<NDIRuntime>::set(std::move(runtime));
}

} // namespace vela
