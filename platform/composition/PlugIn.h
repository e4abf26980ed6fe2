#pragma once

#include "platform/composition/PatchRegistry.h"

// What a plug-in's source includes. It derives its patch from Patch and says, within the namespace:
//
//     VELA_PLUGIN(QCNMTimeLinePlugIn, {"NMTimeLine", "NM TimeLine plug-in"})
//
// Work that takes longer than a frame runs on another thread and comes back by WorkerResult.h. A picture is set like
// any other output. Its folder's CMakeLists.txt says vela_plugin(QCNMTimeLine CLASS QCNMTimeLinePlugIn), which makes
// the bundle.

namespace vela {

inline const QString PlugInAttributeNameKey = QStringLiteral("QCPlugInAttributeNameKey");
inline const QString PlugInAttributeDescriptionKey = QStringLiteral("QCPlugInAttributeDescriptionKey");
inline const QString PlugInAttributeCopyrightKey = QStringLiteral("QCPlugInAttributeCopyrightKey");
inline const QString PlugInAttributeCategoriesKey = QStringLiteral("QCPlugInAttributeCategoriesKey");
inline const QString PlugInAttributeExamplesKey = QStringLiteral("QCPlugInAttributeExamplesKey");

// What a plug-in says of its patch.
struct PlugInAttributes {
    const char* name;
    const char* description;
    QStringList categories = {}, examples = {};
    PatchReach reach = {};
};

// What the host asks a plug-in's library for, by the symbol "velaPlugIn".
struct PlugInEntry {
    // Goes up whenever a plug-in that was built before would misbehave.
    static constexpr int currentVersion = 2;

    int version;
    const char* className;
    PlugInAttributes (*attributes)();
    Patch* (*make)();
};

} // namespace vela

#define VELA_PLUGIN(Class, ...)                                                                                        \
    extern "C" __attribute__((visibility("default"))) const vela::PlugInEntry velaPlugIn = {                           \
        vela::PlugInEntry::currentVersion, #Class, []() -> vela::PlugInAttributes { return __VA_ARGS__; },             \
        []() -> vela::Patch* { return new Class; }};
