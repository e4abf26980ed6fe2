#pragma once

#include <QVariantList>

namespace vela {

// Describes the machine, from what the kernel and the firmware tell. Reads many small files, so keep it off the live
// threads.
class NMSystemProfiler {
public:
    // A dictionary for each kind of part: "_dataType" names the kind, such as "SPHardwareDataType", and "_items" lists
    // the parts, each with a "_name". What the system does not tell is left out; the serial number is usually kept from
    // ordinary users. `root` is where the system's files lie, for tests.
    static QVariantList generateSystemProfileArray(const QString& root = QStringLiteral("/"));
    // The profile as an XML property list.
    static QString generateSystemProfileAsXML(); // only tests call it
    static QString quickTimeVersionString() { return QStringLiteral("QuickTime not found."); }
};

} // namespace vela
