#pragma once

#include "app/core/outputs/HYWriterOutputDestination.h"
#include "app/kinds/writers/files/FileOutputSettings.h"

namespace vela {

// An output that writes files. Its settings are FileOutputSettings.
class FileOutputDestination : public HYWriterOutputDestination {
public:
    using HYWriterOutputDestination::HYWriterOutputDestination;
    QString errorRecoveryMessage() const override;

protected:
    // The start conditions, with a fresh look at the disk. When it is the folder that fails, the operator is told.
    bool mayStart();
};

} // namespace vela
