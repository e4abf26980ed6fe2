#pragma once

namespace vela {

// Names the calling thread for debuggers and the system's process lists.
void nameThread(const char* name);

// What a thread does in real time. Pictures stand behind the sound server, whose buffers last for a few milliseconds,
// and that one behind our own sound and clocks. Of calls, what a guest says matters most: it goes on air.
enum class RealtimeWork { Helping = 1, Drawing = 2, Calls = 8, Guests = 9, Sound = 10 };

// Asks for real-time scheduling of the calling thread; false, logged once, when the system refuses. Either
// way the thread is urgent from then on.
bool makeThreadRealtime(RealtimeWork work = RealtimeWork::Sound);
// For threads that others go on to use.
void endThreadRealtime();

// What an urgent thread spreads over the processors (`parallelFor`) goes before that of all others. For the threads
// that draw the program.
void setThreadUrgent(bool isUrgent);
bool isThreadUrgent();

} // namespace vela
