#pragma once

#include "platform/object/Property.h"
#include "platform/threads/Queue.h"

namespace vela {

// Posted on the main thread, with the new one under "thermalState".
inline const QString HYThermalThrottlingDidChange = QStringLiteral("HYThermalThrottlingDidChange");

// Looks once a second how hot the machine is.
class HYThermalThrottlingObserver : public Object {
public:
    enum State { Nominal, Fair, Serious, Critical };
    static HYThermalThrottlingObserver& shared();
    Property<int> thermalState{this, "thermalState", Nominal}; // only read

    // Of the hottest of the kernel's zones in that folder. Serious is where the kernel begins to slow the machine.
    static State stateOfZones(const QString& folder);

protected:
    void setup() override;

private:
    Timer pollTimer_;
};

} // namespace vela
