// The servers that tests talk to are never installed: `./check` unpacks the section [servers] of packages.txt into a
// folder of its own.
#pragma once

#include <QString>

namespace vela::testing {

// Where a file of these packages lies, such as "usr/sbin/nginx"; `*` may stand for a version or an architecture. When
// there is none, the test fails.
QString unpackedFile(const QString& path);

// What LD_LIBRARY_PATH has to be for a server that brings libraries of its own.
QString unpackedLibraryPath();

} // namespace vela::testing
