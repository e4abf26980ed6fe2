#include "platform/threads/InheritPriority.h"

#include <pthread.h>

namespace vela {

void inheritPriority(std::mutex& mutex) {
    pthread_mutexattr_t attributes;
    pthread_mutexattr_init(&attributes);
    pthread_mutexattr_setprotocol(&attributes, PTHREAD_PRIO_INHERIT);
    pthread_mutex_destroy(mutex.native_handle());
    if (pthread_mutex_init(mutex.native_handle(), &attributes) != 0) // a system that can't
        pthread_mutex_init(mutex.native_handle(), nullptr);
    pthread_mutexattr_destroy(&attributes);
}

} // namespace vela
