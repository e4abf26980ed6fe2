#include "libs/foundation/NMSystemProfiler.h"

#include "platform/data/PropertyList.h"

#include <QDir>
#include <QRegularExpression>
#include <QSet>
#include <QSysInfo>
#include <functional>

namespace vela {

namespace {

QByteArray contentOf(const QString& path) {
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.read(4 << 20) : QByteArray();
}

QString textOf(const QString& path) {
    return QString::fromUtf8(contentOf(path)).trimmed();
}

QVariantMap withoutEmptyTexts(QVariantMap part) {
    for (auto entry = part.begin(); entry != part.end();)
        entry = entry->toString().isEmpty() && entry->typeId() == QMetaType::QString ? part.erase(entry) : ++entry;
    return part;
}

// "16 GB", as memory is sold.
QString memorySize(qint64 bytes) {
    const qint64 megabytes = (bytes + (1 << 19)) >> 20;
    if (megabytes <= 0) return {};
    return megabytes < 1024 ? QStringLiteral("%1 MB").arg(megabytes)
                            : QStringLiteral("%1 GB").arg((megabytes + 512) / 1024);
}

QString fieldOf(const QString& table, const QString& name) {
    const QRegularExpression line(
        QStringLiteral("^%1[ \\t]*:[ \\t]*(.*?)[ \\t]*$").arg(QRegularExpression::escape(name)),
        QRegularExpression::MultilineOption);
    return line.match(table).captured(1);
}

// Cores, not the threads that they offer; processors when the kernel does not tell them apart.
int coreCount(const QString& processors) {
    QSet<QString> cores;
    int count = 0;
    for (const QString& processor : processors.split(QStringLiteral("\n\n"), Qt::SkipEmptyParts)) {
        if (fieldOf(processor, QStringLiteral("processor")).isEmpty()) continue;
        ++count;
        const QString core = fieldOf(processor, QStringLiteral("core id"));
        if (!core.isEmpty()) cores.insert(fieldOf(processor, QStringLiteral("physical id")) + '/' + core);
    }
    return cores.isEmpty() ? count : int(cores.size());
}

QVariantMap hardware(const QString& root) {
    const QString processors = textOf(root + "/proc/cpuinfo"), firmware = root + "/sys/class/dmi/id/";
    const qint64 kilobytes =
        fieldOf(textOf(root + "/proc/meminfo"), QStringLiteral("MemTotal")).section(' ', 0, 0).toLongLong();
    return withoutEmptyTexts({{"_name", "hardware_overview"},
                              {"machine_name", textOf(firmware + "sys_vendor")},
                              {"machine_model", textOf(firmware + "product_name")},
                              {"serial_number", textOf(firmware + "product_serial")},
                              {"cpu_type", fieldOf(processors, QStringLiteral("model name"))},
                              {"number_processors", coreCount(processors)},
                              {"physical_memory", memorySize(kilobytes * 1024)}});
}

QVariantMap software(const QString& root) {
    const QString release = textOf(root + "/etc/os-release");
    static const QRegularExpression name(QStringLiteral("^PRETTY_NAME=\"?(.*?)\"?$"),
                                         QRegularExpression::MultilineOption);
    return withoutEmptyTexts({{"_name", "os_overview"},
                              {"os_version", name.match(release).captured(1)},
                              {"kernel_version", QSysInfo::kernelType() + ' ' + QSysInfo::kernelVersion()}});
}

// What the system's list of PCI devices calls numbers such as "0x10de" and "0x2684"; else the numbers.
QString pciName(const QByteArray& list, const QString& folder) {
    const QByteArray vendor = contentOf(folder + "/vendor").trimmed().mid(2);
    const QByteArray device = contentOf(folder + "/device").trimmed().mid(2);
    const auto restOfLine = [&](qsizetype from) {
        return QString::fromUtf8(list.mid(from, list.indexOf('\n', from) - from)).trimmed();
    };
    const qsizetype start = list.indexOf('\n' + vendor + "  ");
    if (vendor.isEmpty() || start < 0) return QString::fromLatin1(vendor + ':' + device);
    qsizetype line = list.indexOf('\n', start + 1); // the devices of a maker are indented below it
    while (line >= 0 && list.mid(line + 1, 1) == "\t" && list.mid(line + 2, device.size() + 2) != device + "  ")
        line = list.indexOf('\n', line + 1);
    const bool found = line >= 0 && list.mid(line + 1, 1) == "\t";
    return restOfLine(start + 1 + vendor.size()) + ' ' +
           (found ? restOfLine(line + 2 + device.size()) : QString::fromLatin1(device));
}

// The monitor's own name, from the description that it sends.
QString monitorName(const QByteArray& edid) {
    for (int block = 54; block + 18 <= edid.size() && block <= 108; block += 18)
        if (edid.mid(block, 5) == QByteArray::fromHex("000000fc00"))
            return QString::fromLatin1(edid.mid(block + 5, 13)).section('\n', 0, 0).trimmed();
    return {};
}

QVariantList displaysOf(const QDir& cards, const QString& card) {
    QVariantList displays;
    for (const QString& connector : cards.entryList({card + "-*"}, QDir::Dirs)) {
        const QString folder = cards.filePath(connector);
        if (textOf(folder + "/status") != QLatin1String("connected")) continue;
        const QString name = monitorName(contentOf(folder + "/edid"));
        displays.append(
            withoutEmptyTexts({{"_name", name.isEmpty() ? connector.mid(card.size() + 1) : name},
                               {"spdisplays_resolution",
                                textOf(folder + "/modes").section('\n', 0, 0).replace('x', QLatin1String(" x "))}}));
    }
    return displays;
}

QVariantList graphicsCards(const QString& root, const QByteArray& pciList) {
    static const QRegularExpression plainCard(QStringLiteral("^card[0-9]+$"));
    const QDir cards(root + "/sys/class/drm");
    QVariantList items;
    for (const QString& card : cards.entryList(QDir::Dirs).filter(plainCard)) {
        const QString device = cards.filePath(card) + "/device", model = pciName(pciList, device);
        items.append(
            withoutEmptyTexts({{"_name", model},
                               {"sppci_model", model},
                               {"spdisplays_vram", memorySize(textOf(device + "/mem_info_vram_total").toLongLong())},
                               {"spdisplays_ndrvs", displaysOf(cards, card)}}));
    }
    return items;
}

// An item for each entry of the folder that `name` finds a name for.
QVariantList devices(const QString& folder, const std::function<QString(const QString&)>& name) {
    QVariantList items;
    for (const QString& entry : QDir(folder).entryList(QDir::Dirs | QDir::NoDotAndDotDot)) {
        const QString text = name(folder + '/' + entry);
        if (!text.isEmpty()) items.append(QVariantMap{{"_name", text}});
    }
    return items;
}

QVariantMap section(const char* type, const QVariantList& items) {
    return {{"_dataType", type}, {"_items", items}};
}

} // namespace

QVariantList NMSystemProfiler::generateSystemProfileArray(const QString& root) {
    const QByteArray pciList = contentOf(root + "/usr/share/misc/pci.ids");
    const auto fileIn = [](const char* file) {
        return [file](const QString& folder) { return textOf(folder + file); };
    };
    return {section("SPHardwareDataType", {hardware(root)}),
            section("SPSoftwareDataType", {software(root)}),
            section("SPDisplaysDataType", graphicsCards(root, pciList)),
            section("SPSerialATADataType", devices(root + "/sys/block", fileIn("/device/model"))),
            section("SPPCIDataType", devices(root + "/sys/bus/pci/devices",
                                             [&](const QString& folder) { return pciName(pciList, folder); })),
            section("SPFireWireDataType", devices(root + "/sys/bus/firewire/devices", fileIn("/model_name"))),
            section("SPUSBDataType", devices(root + "/sys/bus/usb/devices", fileIn("/product")))};
}

QString NMSystemProfiler::generateSystemProfileAsXML() {
    const auto xml = writePropertyList(generateSystemProfileArray(), PropertyListFormat::Xml);
    return xml ? QString::fromUtf8(*xml) : QStringLiteral("No data provided by system profiler.");
}

} // namespace vela
