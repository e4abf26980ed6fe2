// Included before everything else in builds with the thread sanitizer. Qt's containers look at the counter of their
// shared memory without acquiring it, which is sound on real machines but a race by the letter: each list that two
// threads once shared would be reported. Here the look acquires.
#pragma once

#if __has_include(<QtCore/qatomic.h>)
#include <QtCore/qatomic.h>
#define loadRelaxed loadAcquire
#endif
