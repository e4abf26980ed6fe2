// vela-composition: what authors of compositions work with. "vela-composition --help" tells the rest.

#include "platform/composition/PlugInHost.h"
#include "platform/data/Files.h"
#include "platform/data/PropertyList.h"
#include "tools/composition/CompositionCompiler.h"
#include "tools/composition/LayerPreview.h"
#include "tools/composition/PatchReference.h"
#include "tools/composition/Screenplay.h"

#include <QBuffer>
#include <QCommandLineParser>
#include <QDir>
#include <QGuiApplication>
#include <QImage>
#include <cstdio>

using namespace vela;

static int fail(const QString& text) {
    std::fprintf(stderr, "%s\n", qUtf8Printable(text));
    return 1;
}

static Result<CompositionRef> open(const QString& path) {
    CompositionRef composition;
    if (path.endsWith(QStringLiteral(".json"))) {
        const auto root = compileComposition(path);
        if (!root) return root.error();
        composition = Composition::fromDictionary(root->root);
    } else
        composition = Composition::fromFile(path);
    if (composition) return composition;
    return Error::describing(CocoaErrorDomain, 259, QStringLiteral("%1 is no composition").arg(path));
}

static Result<void> writeText(const QString& path, const QString& text) {
    return writeFileAtomically(path, text.toUtf8());
}

// For Ninja: what the composition has to be made from anew.
static Result<void> writeDependencies(const QString& path, QString product, QStringList files) {
    const auto escape = [](QString& file) { file.replace(u' ', QStringLiteral("\\ ")); };
    escape(product);
    std::ranges::for_each(files, escape);
    return writeText(path, product + QStringLiteral(": ") + files.join(u' ') + u'\n');
}

// Who reads the composition needs no more than PNG for it.
static QByteArray withoutSVG(const QByteArray& picture) {
    QBuffer png;
    return picture.contains("<svg") && QImage::fromData(picture, "SVG").save(&png, "PNG") ? png.data() : picture;
}

// Layers and sources show themselves in lists, unless the author brings a picture.
static void addPreview(QVariantMap& root) {
    const QString key = QStringLiteral("hy_LayerPreview");
    const QStringList protocols = root.value("protocols").toStringList();
    const bool isListed = protocols.contains("com.nemba.marbeck.protocol.layer") ||
                          protocols.contains("com.nemba.marbeck.protocol.source");
    if (root.contains(key)) root[key] = withoutSVG(root[key].toByteArray());
    if (!isListed || root.contains(key)) return;
    const auto composition = Composition::fromDictionary(root);
    if (const QByteArray preview = composition ? layerPreview(composition) : QByteArray(); !preview.isEmpty())
        root.insert(key, preview);
}

static int compile(const QCommandLineParser& options, const QString& from, const QString& to) {
    auto compiled = compileComposition(from);
    if (!compiled) return fail(compiled.error().localizedDescription());
    addPreview(compiled->root);
    auto written = writePropertyListFile(to, compiled->root);
    const QString dependencies = options.value(QStringLiteral("dependencies"));
    if (written && !dependencies.isEmpty()) written = writeDependencies(dependencies, to, compiled->files);
    return written ? 0 : fail(written.error().localizedDescription());
}

static int writeReference(const QString& path) {
    const auto page = readFile(path);
    if (!page) return fail(page.error().localizedDescription());
    const QString updated = withPatchReference(QString::fromUtf8(*page));
    if (updated.isEmpty()) return fail(QStringLiteral("%1 has no place for the reference").arg(path));
    const auto written = writeText(path, updated);
    return written ? 0 : fail(written.error().localizedDescription());
}

static int listPorts(const QString& path) {
    const auto composition = open(path);
    if (!composition) return fail(composition.error().localizedDescription());
    const auto list = [&](const char* title, const QStringList& keys) {
        std::printf("%s\n", title);
        for (const QString& key : keys) {
            const QVariantMap port = (*composition)->attributes().value(key).toMap();
            const QString value = portValue<QString>(port.value(PortAttributeDefaultValueKey)).value_or(QString());
            std::printf("  %-40s %-10s %s\n", qUtf8Printable(key),
                        qUtf8Printable(port.value(PortAttributeTypeKey).toString().mid(10)), qUtf8Printable(value));
        }
    };
    list("Inputs", (*composition)->inputKeys());
    list("Outputs", (*composition)->outputKeys());
    return 0;
}

static int render(const QCommandLineParser& options, const QString& from, const QString& to) {
    const auto composition = open(from);
    if (!composition) return fail(composition.error().localizedDescription());
    Screenplay screenplay;
    for (const QString& assignment : options.values(QStringLiteral("set")))
        if (const auto added = screenplay.add(assignment, **composition); !added)
            return fail(added.error().localizedDescription());
    const QStringList sides = options.value(QStringLiteral("size")).split(u'x');
    const QSize size(sides.value(0).toInt(), sides.value(1).toInt());
    const double frameRate = options.value(QStringLiteral("fps")).toDouble();
    if (size.isEmpty() || frameRate <= 0) return fail(QStringLiteral("--size wants 1920x1080, --fps a number"));
    std::vector<double> times;
    for (const QString& time : options.value(QStringLiteral("time")).split(u',')) times.push_back(time.toDouble());

    QImage background;
    if (const QString wanted = options.value(QStringLiteral("background")); wanted == u"checker")
        background = checkerboard(size);
    else if (wanted != u"none" && !background.load(wanted))
        return fail(QStringLiteral("Can't read %1").arg(wanted));
    const QImage sheet = contactSheet(screenplay.play(*composition, times, size, frameRate, background));
    return sheet.save(to) ? 0 : fail(QStringLiteral("Can't write %1").arg(to));
}

int main(int argc, char** argv) {
    if (qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM")) qputenv("QT_QPA_PLATFORM", "offscreen");
    if (qEnvironmentVariableIsEmpty("XDG_RUNTIME_DIR")) { // or Qt complains, once for every file of a build
        const QString folder = QDir::tempPath() + QStringLiteral("/vela-composition");
        QDir().mkdir(folder, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
        qputenv("XDG_RUNTIME_DIR", folder.toLocal8Bit());
    }
    QGuiApplication application(argc, argv);
    QCommandLineParser options;
    options.setApplicationDescription(QStringLiteral(
        "compile FILE.json FILE.qtz   makes the composition that the application reads\n"
        "render FILE FILE.png         draws it; several times come on one sheet\n"
        "ports FILE                   lists its inputs and outputs\n"
        "docs patches.md              brings the page of all patches up to date\n\n"
        "render lower-third.json out.png --set title=Hello --set hyIn_OnAir=true@0.5 --time 0.5,0.7,0.9,2"));
    options.addHelpOption();
    options.addPositionalArgument("command", "compile, render, ports or docs");
    options.addPositionalArgument("files", "JSON, or a finished composition");
    options.addOption({"set", "Sets an input, at once or at that second. Pictures are files.", "input=value[@time]"});
    options.addOption({"time", "Seconds; several with commas.", "times", "1"});
    options.addOption({"size", "Of the picture.", "WxH", "1920x1080"});
    options.addOption({"fps", "Frames a second that are run on the way to the time.", "number", "30"});
    options.addOption({"background", "checker, none, or a picture.", "what", "checker"});
    options.addOption({"dependencies", "With compile: writes there what the file was made from.", "file"});
    options.process(application);

    const QDir plugIns(Bundle::main().plugInsPath());
    for (const QString& name : plugIns.entryList({QStringLiteral("*.plugin")}, QDir::Dirs))
        if (const auto loaded = PlugInHost::shared().load(plugIns.filePath(name)); !loaded)
            fail(loaded.error().localizedDescription());

    const QStringList words = options.positionalArguments();
    if (words.value(0) == u"compile" && words.size() == 3) return compile(options, words[1], words[2]);
    if (words.value(0) == u"render" && words.size() == 3) return render(options, words[1], words[2]);
    if (words.value(0) == u"ports" && words.size() == 2) return listPorts(words[1]);
    if (words.value(0) == u"docs" && words.size() == 2) return writeReference(words[1]);
    options.showHelp(1);
}
