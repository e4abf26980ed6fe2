#pragma once

#include "platform/threads/Log.h"

#include <QString>

// Where the log goes: its levels, its file, and the capture of standard error that feeds it.

namespace vela {

class NMLogSniffer;

// Domains above 127 are ignored and read as 0.
void NMLogSetDomainLevel(uint64_t domain, int64_t level);
int64_t NMLogDomainLevel(uint64_t domain);

// The user's mask of destinations, in force from the next NMLogOpen on.
enum NMLogDestinations { NMLogToStandardError = 1, NMLogToFile = 2, NMLogToBreadcrumbs = 4 };
void NMLogSetDefaultDestination(); // all of them
void NMLogRegisterUserDefaultsDestinations(int mask);
void NMLogSetDestination(int mask);
int NMLogDestination();

// Captures standard error from now on, and has it written to that file as well unless the user wants none. Of an older
// log the last MiB stays, as of one that has grown by 32 MiB since. False when nothing is written to a file, or one is
// open already and stays.
bool NMLogOpen(const QString& path);
// Whether a running program has that log open.
bool NMLogIsInUse(const QString& path);
// What was written before is in the file. The capture goes on.
void NMLogClose();
// The open file's path; empty without one.
QString NMLogPath();
// The last lines of the open file, up to 10,240 bytes.
QString NMLogContent(); // only tests call it

// Writes what is running, on which system and for whom.
void NMLogSessionHeader(const QString& sessionName = {});
// Writes an error code with its place; nothing for 0.
void NMLogError(int32_t code, const char* context, const char* file, int64_t line); // only tests call it

// Writes captured bytes to the destinations.
void NMLogSnifferCallback(const NMLogSniffer& sniffer, const char* bytes, size_t length);

} // namespace vela
