#pragma once

#include "app/core/document/ShowPackage.h"
#include "platform/data/FileDescriptor.h"

namespace vela {

// The package of a show that is open. It is found again when it is renamed or moved.
class OpenPackage {
public:
    // Looks at its disk, as nothing else here does.
    explicit OpenPackage(const ShowPackage& package);

    // Whether it still lies at that place, by which the user knows it.
    bool isAt(const QString& path) const;
    // Where it was moved to since the last call; empty when it was not.
    QString movedTo();
    // False once its disk was pulled out, also when that is back; and when the package was not there, as after a crash.
    bool hasItsDisk() const;

private:
    const FileDescriptor folder_;
    QString givenPath_, lastPath_; // the first may lead there by links
};

} // namespace vela
