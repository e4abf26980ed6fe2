#include "app/core/rendering/templates/PatchReplacement.h"

#include "platform/data/SystemVersion.h"

namespace vela {

static bool isMap(const QVariant& value) {
    return value.typeId() == QMetaType::QVariantMap;
}

static void replacePatch(QVariantMap& patch, const QString& identifier, const QString& from, const QString& to) {
    patch["class"] = QStringLiteral("QCPlugInPatch");
    patch["identifier"] = identifier;
    QVariantMap state = patch["state"].toMap();
    if (!isMap(state.value(from))) return;
    state[to] = state[from];
    patch["state"] = state;
}

static QVariant withReplacedPatches(const QVariant& value) {
    if (!isMap(value)) return value;
    QVariantMap patch = value.toMap();
    const QString name = patch.value("class").toString();
    if (name == u"QCTimeLine")
        replacePatch(patch, "QCNMTimeLinePlugIn", "timeLines", "plugInState");
    else if (name == u"QCInterpolation")
        replacePatch(patch, "QCNMInterpolationPlugIn", "ivarInputPortStates", "customInputPortStates");

    QVariantMap state = patch.value("state").toMap();
    if (state.value("nodes").typeId() != QMetaType::QVariantList) return patch;
    QVariantList nodes = state["nodes"].toList();
    for (QVariant& node : nodes) node = withReplacedPatches(node);
    state["nodes"] = nodes;
    patch["state"] = state;
    return patch;
}

bool needsPatchReplacement() {
    const SystemVersion system = systemVersion();
    return system.major > 13 && system.machine.contains(QLatin1String("x86_64"));
}

QVariantMap replacePatches(QVariantMap compositionDictionary) {
    const QString root = QStringLiteral("rootPatch");
    if (compositionDictionary.contains(root))
        compositionDictionary[root] = withReplacedPatches(compositionDictionary[root]);
    return compositionDictionary;
}

} // namespace vela
