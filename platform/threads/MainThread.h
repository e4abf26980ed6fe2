#pragma once

#include "platform/object/Object.h"
#include "platform/threads/Queue.h"

namespace vela {

// Whether this is the thread that started the program; asks the thread, not the queue.
bool isMainThread();

// On the main thread runs the block at once, elsewhere appends it to the main queue and returns.
void dispatch_async_to_main_if_needed(Block block);
// On the main thread runs the block at once, elsewhere waits until the main thread has run it. The main thread must
// therefore never wait for a thread that may be in here.
void dangerously_dispatch_sync_to_main_if_needed(const Block& block);

// Delayed calls on the main loop that gather bursts of requests into one call. A request is named by its target, its
// key and its argument; a new one replaces the pending one of the same name. The target is held weakly. Call these on
// the main thread.
void performCoalesced(const Ref<Object>& target, const QString& key, Block block, const QVariant& argument = {},
                      Seconds delay = Seconds(0));
// As above, but replaces nothing.
void performDelayed(const Ref<Object>& target, const QString& key, Block block, const QVariant& argument = {},
                    Seconds delay = Seconds(0));
void cancelDelayed(const Object* target, const QString& key, const QVariant& argument = {});
void cancelAllDelayed(const Object* target);

} // namespace vela
