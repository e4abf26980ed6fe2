#include "PatchReference.h"

#include "platform/composition/PatchRegistry.h"
#include "platform/composition/logic/Formula.h"

namespace vela {

static QString typeOf(const Port& port) {
    return port.type() == PortType::Any ? QStringLiteral("any") : portTypeName(port.type()).mid(10).toLower();
}

static QString initialOf(const Port& port) {
    const QVariant value = port.defaultVariant();
    if (port.type() == PortType::Boolean) return value.toBool() ? QStringLiteral("on") : QStringLiteral("off");
    const QStringList& menu = port.attributes().menuItems;
    return menu.isEmpty() ? portValue<QString>(value).value_or(QString()) : menu.value(value.toInt());
}

// "`radius` number = 10 (Of the corners)"
static QString describe(const Port& port, bool isInput) {
    const PortAttributes& attributes = port.attributes();
    QString text = QStringLiteral("`%1` %2").arg(port.key(), typeOf(port));
    if (const QString initial = initialOf(port); isInput && !initial.isEmpty()) text += QStringLiteral(" = ") + initial;
    QStringList notes;
    if (!attributes.help.isEmpty()) notes.append(attributes.help);
    if (!attributes.menuItems.isEmpty()) notes.append(attributes.menuItems.join(QStringLiteral(", ")));
    return notes.isEmpty() ? text : QStringLiteral("%1 (%2)").arg(text, notes.join(QStringLiteral(": ")));
}

// Ports that several patches have alike are explained once.
class CommonPorts {
public:
    explicit CommonPorts(const std::vector<PatchInfo>& patches) {
        for (const PatchInfo& info : patches) {
            const auto patch = PatchRegistry::shared().make(info.className);
            for (const Port* port : patch->inputs())
                if (const QString text = describe(*port, true); ++uses_[text] == 4) texts_.append(text);
        }
    }
    bool contains(const QString& text) const { return texts_.contains(text); }
    const QStringList& texts() const { return texts_; }

private:
    QHash<QString, int> uses_;
    QStringList texts_;
};

static QString patchSection(const PatchInfo& info, const CommonPorts& common) {
    const auto patch = PatchRegistry::shared().make(info.className);
    QString text = QStringLiteral("**%1**: %2\n\n    %3\n\n").arg(info.className, info.help, info.example);
    QStringList inputs, outputs;
    for (const QString& key : patch->plugInKeys()) inputs.append(QStringLiteral("`%1` (takes no formula)").arg(key));
    for (const Port* port : patch->inputs()) {
        const QString description = describe(*port, true);
        inputs.append(common.contains(description) ? QStringLiteral("`%1`").arg(port->key()) : description);
    }
    for (const Port* port : patch->outputs()) outputs.append(describe(*port, false));
    if (!inputs.isEmpty()) text += QStringLiteral("In: %1.").arg(inputs.join(QStringLiteral(", ")));
    if (!outputs.isEmpty())
        text += QStringLiteral("%1Out: %2.").arg(inputs.isEmpty() ? "" : " ", outputs.join(QStringLiteral(", ")));
    return text + QStringLiteral("\n\n");
}

QString patchReference() {
    std::vector<PatchInfo> patches = PatchRegistry::shared().patches();
    std::erase_if(patches, [](const PatchInfo& info) { return info.category.isEmpty() || !info.attributes.isEmpty(); });
    const CommonPorts common(patches);
    std::map<QString, QString> categories;
    for (const PatchInfo& info : patches) categories[info.category] += patchSection(info, common);
    QString text =
        QStringLiteral("Many patches have these inputs: %1.\n\n").arg(common.texts().join(QStringLiteral(", ")));
    for (const auto& [category, sections] : categories) text += QStringLiteral("### %1\n\n%2").arg(category, sections);

    text += QStringLiteral("### Formulas\n\nKnown everywhere:\n\n");
    for (const auto& surrounding : formulaSurroundings())
        text +=
            QStringLiteral("- `%1`: %2\n").arg(QLatin1String(surrounding.name), QString::fromUtf8(surrounding.help));
    text += QStringLiteral("\nFunctions:\n\n");
    for (const auto& function : formulaFunctions())
        text += QStringLiteral("- `%1`%2\n").arg(QLatin1String(function.name), QString::fromUtf8(function.help));
    return text;
}

QString withPatchReference(const QString& page) {
    const QString begin = QStringLiteral("<!-- reference, written by vela-composition docs -->\n");
    const QString end = QStringLiteral("<!-- end of the reference -->\n");
    const qsizetype from = page.indexOf(begin), to = page.indexOf(end);
    if (from < 0 || to < from) return {};
    return page.left(from + begin.size()) + patchReference() + page.mid(to);
}

} // namespace vela
