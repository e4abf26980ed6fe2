#pragma once

#include <QHash>
#include <QString>

namespace vela {

// What is known of one model of panel. Keys are numbered column by column.
struct XkeysProduct {
    int columns = 10, rows = 8;
    int keyBytes = 10; // of a report; a time stamp follows them
    bool hasLEDs = true;
    bool hasBlueLEDsOnly = false;
    bool isHD15Device = false;  // a plug for wires: numbered row by row, with two output pins
    QHash<int, int> LEDmapping; // from a cell's index to the key that lights it; empty where they are the same
    QString correctDeviceName;  // for models that call themselves by another's name
};

const QHash<int, XkeysProduct>& productIDToDimensionsMap();

} // namespace vela
