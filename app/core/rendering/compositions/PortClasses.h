#pragma once

#include <QHash>
#include <QStringList>
#include <QVariantMap>

namespace vela {

class Composition;

// What stands behind an input.
enum class InputRole {
    Value,
    Signal,
    Source,
    File,
    Account,
    Fed,   // by the system: never stored, copied or undone
    Named, // tells which show, layer and variant it is: stored, but no other one takes it over
};

// What the ports of a composition are for, by their names and types. All lists are in the composition's order but for
// the video inputs, which go from A to P and then from AImage to PImage.
struct PortClasses {
    PortClasses() = default;
    explicit PortClasses(const Composition& composition);

    // Inputs that take a source.
    QStringList videoInputKeys, audioInputKeys, imageInputKeys;
    QStringList sourceInputKeys;             // all three
    QHash<QString, double> sourceActivation; // of source inputs that say so; 0: the source is not switched on for it
    QStringList accountInputKeys, fileReferenceInputKeys, signalInputKeys;
    QString inputAutoSelectionInputKey; // whose source is chosen by itself; may be empty

    InputRole role(const QString& inputKey) const { return roles.value(inputKey); }
    QHash<QString, InputRole> roles;
    QStringList hiddenInputKeys;  // not shown by editors, those that are fed included
    QStringList visibleInputKeys; // all others
    QStringList sharedInputKeys, sharedOutputKeys;

    QStringList sourceControlOutputKeys, sourcePTZControlOutputKeys;
    // Keys of the outputs that have the input and the value they need.
    QStringList setSignalOutputKeys, setAudioVolumeSignalOutputKeys;
    QStringList imageOutputKeys, observableOutputKeys;
};

} // namespace vela
