#include "Operator.h"

#include "libs/social/SocialReading.h"
#include "platform/data/Json.h"
#include "platform/data/Values.h"
#include "platform/testing/VirtualDesktop.h"

#include <QDeadlineTimer>
#include <QDir>
#include <QRegularExpression>
#include <QThread>

namespace vela::testing {

namespace {

const QStringList collections{"/output-destinations", "/layer-sets", "/layers", "/sources"};

// Some identifiers begin with the show's number, which is another one after "Save As".
QString withoutShow(QString identifier) {
    static const QRegularExpression number("^\\d+-");
    return identifier.remove(number);
}

} // namespace

Operator::Operator(SteeredShow& show, Surroundings& surroundings, QStringList films, QString folder, QString otherDisk,
                   unsigned seed)
    : show_(show),
      surroundings_(surroundings),
      films_(std::move(films)),
      folder_(std::move(folder)),
      otherDisk_(std::move(otherDisk)),
      random_(seed) {
    clock_.start();
    deeds_.setFileName(folder_ + "/deeds");
    EXPECT_TRUE(deeds_.open(QFile::WriteOnly));
    for (const QString& collection : collections)
        for (const QString& id : show.pathsIn(collection).keys()) atFirst_[collection].insert(withoutShow(id));
}

void Operator::note(const QString& deed) {
    deeds_.write(QStringLiteral("%1 s: %2\n").arg(clock_.elapsed() / 1000.0, 0, 'f', 1).arg(deed).toUtf8());
    deeds_.flush();
}

SteeredShow::Answer Operator::act(const QString& path, const QByteArray& method, const QVariantMap& body) {
    const auto answer = show_.ask(path, method, body);
    QString deed = QStringLiteral("%1 %2 %3").arg(QString(method), path).arg(answer.status);
    if (!body.isEmpty()) deed += ' ' + writeJson(body).valueOr({}).left(300);
    note(deed);
    constexpr int fine[] = {200, 201, 204, 403, 404, 409};
    // On a share that is silent, or a window that has closed.
    const bool mayBeAway = body.value("filepath") == surroundings_.sharedFilm() || body.contains("window-name");
    EXPECT_TRUE((answer.status == 422 && mayBeAway) || std::ranges::count(fine, answer.status))
        << qPrintable(deed) << '\n'
        << writeJson(answer.data).valueOr({}).constData();
    return answer;
}

Operator::Paths Operator::addedTo(const QString& collection) {
    Paths paths = show_.pathsIn(collection);
    paths.removeIf([&](const auto& each) { return atFirst_[collection].contains(withoutShow(each.key())); });
    return paths;
}

QString Operator::anyAdded(const QString& collection) {
    const QStringList paths = addedTo(collection).values();
    return paths.isEmpty() ? QString() : any(paths);
}

void Operator::doOneOf(std::span<const Deed> deeds) {
    int chosen = upTo(
        std::accumulate(deeds.begin(), deeds.end(), -1, [](int sum, const Deed& each) { return sum + each.weight; }));
    for (const auto& [weight, deed] : deeds) {
        if (chosen < weight) return (this->*deed)();
        chosen -= weight;
    }
}

void Operator::doSomething() {
    static constexpr Deed deeds[] = {{5, &Operator::addSource},
                                     {5, &Operator::addLayer},
                                     {3, &Operator::addOutput},
                                     {12, &Operator::changeValues},
                                     {25, &Operator::switchLayer},
                                     {8, &Operator::useLayerSets},
                                     {8, &Operator::switchOutput},
                                     {6, &Operator::steerSource},
                                     {9, &Operator::remove},
                                     {4, &Operator::undoAndRedo},
                                     {1, &Operator::save},
                                     {3, &Operator::lookAtPicture},
                                     {3, &Operator::upsetSurroundings},
                                     {1, &Operator::saveOnOtherDisk},
                                     {1, &Operator::holdUpSound}};
    doOneOf(deeds);
}

void Operator::prepareSomething() {
    static constexpr Deed deeds[] = {{2, &Operator::addLayer},
                                     {6, &Operator::changeValues},
                                     {3, &Operator::remove},
                                     {1, &Operator::undoAndRedo},
                                     {3, &Operator::save}};
    doOneOf(deeds);
}

// ---- What can be added

void Operator::addSource() {
    const QString prefix = "com.nemba.velaCast.sources.";
    QStringList types = show_.pathsIn("/api/v1/sourcetypes").keys();
    const QString type = any(types);
    QVariantMap body{{"source-type", type}};
    QVariantList playlist;
    for (const QString& film : films_) playlist.append(QVariantMap{{"filepath", film}});
    const QMap<QString, QVariantMap> settings{
        {"moviePlayerSource", {{"filepath", any(films_)}}},
        {"imageSource", {{"filepath", folder_ + "/picture.png"}}},
        {"srtSource", {{"connection-mode", "listener"}, {"port", surroundings_.srtPort}}},
        {"webBrowserSource", {{"website-url", surroundings_.page()}}},
        {"HYPlaylistSource", {{"playlistItems", playlist}}},
        {"windowCaptureSource", {{"application-name", "ffplay"}, {"window-name", "Monitor"}}}};
    body.insert(settings.value(type.section('.', -1)));
    const auto made = act("/sources", "POST", body);
    // The tone that is judged would sound a second time.
    if (type.endsWith("lastRecordingSource")) act(textAt(made.data, {"links", "self"}), "PATCH", {{"gain", 0}});
}

// The first places belong to the layers that are judged.
void Operator::addLayer() {
    const QString type = any(show_.pathsIn("/api/v1/layertypes").keys());
    const auto made = act("/layers", "POST", {{"layerType", type}, {"index", 2 + upTo(3)}});
    const QString path = textAt(made.data, {"links", "self"});
    if (path.isEmpty()) return;
    for (const QString& variant : show_.pathsIn(path + "/variants"))
        act(variant, "PATCH", {{"input-values", randomValues(show_.ask(variant).data)}});
    act(path + "/setLive");
}

void Operator::addOutput() {
    const QString type = any(show_.pathsIn("/api/v1/outputdestinationtypes").keys());
    const QVariantMap settings{{"location", folder_},
                               {"filename", QStringLiteral("take %1").arg(upTo(99))},
                               {"mode", 1},
                               {"interval", 0.5},
                               {"screen", "screen"}, // the desktop's only one, which is covered only when it is named
                               {"rtmpurl", QStringLiteral("rtmp://127.0.0.1:%1/live").arg(surroundings_.rtmpPort())},
                               {"streamingkey", QStringLiteral("key%1").arg(upTo(3))}};
    const auto made = act("/output-destinations", "POST", {{"output-destination-type", type}, {"settings", settings}});
    if (const QString path = textAt(made.data, {"links", "self"}); !path.isEmpty()) act(path + "/setLive");
}

// ---- What can be done with it

QVariantMap Operator::randomValues(const QVariant& resource) {
    QVariantMap values;
    const QStringList sources = show_.pathsIn("/sources").keys();
    for (const QVariant& group : memberAt(resource, {"attributes", "input-descriptions"}).toList()) {
        for (const QVariant& input : memberAt(group, {"inputs"}).toList()) {
            const QVariantMap description = input.toMap();
            const QString key = description["key"].toString();
            const QVariant usual = description["default-value"];
            const double least = doubleValue(description["value-min"]).value_or(0);
            const double most = doubleValue(description["value-max"]).value_or(1);
            if (description["type"] == "image")
                values[key] = any(sources);
            else if (upTo(2) == 0)
                continue;
            else if (const auto menu = description["value-list"].toList(); !menu.isEmpty())
                values[key] = upTo(int(menu.size()) - 1);
            else if (usual.typeId() == QMetaType::Bool)
                values[key] = upTo(1) == 1;
            else if (key.endsWith("FontName"))
                values[key] = any(QStringList{"Inter", "DejaVu Sans"});
            else if (usual.typeId() == QMetaType::QString)
                values[key] = QStringLiteral("Evening %1").arg(upTo(999));
            else if (isNumber(usual))
                values[key] = least + (most - least) * upTo(100) / 100;
        }
    }
    return values;
}

void Operator::changeValues() {
    const QString layer = anyAdded("/layers");
    if (layer.isEmpty()) return addLayer();
    const QStringList variants = show_.pathsIn(layer + "/variants").values();
    if (variants.isEmpty()) return;
    const QString variant = any(variants);
    act(variant, "PATCH", {{"input-values", randomValues(show_.ask(variant).data)}});
}

void Operator::switchLayer() {
    const QString layer = anyAdded("/layers");
    if (layer.isEmpty()) return addLayer();
    act(layer + any(QStringList{"/setLive", "/setOff", "/toggleLive"}));
}

void Operator::useLayerSets() {
    const QString set = anyAdded("/layer-sets");
    if (set.isEmpty() || upTo(4) == 0)
        act("/layer-sets", "POST", {{"name", QStringLiteral("Scene %1").arg(upTo(9))}});
    else
        act(set + "/recall");
}

void Operator::switchOutput() {
    const QString output = anyAdded("/output-destinations");
    if (output.isEmpty()) return addOutput();
    act(output + any(QStringList{"/setLive", "/setOff", "/toggleLive"}));
}

void Operator::steerSource() {
    const QString source = anyAdded("/sources");
    if (source.isEmpty()) return addSource();
    const QVariantMap attributes = memberAt(show_.ask(source).data, {"attributes"}).toMap();
    // A placeholder that gets another letter is replaced for good, with its thread and its pictures.
    if (attributes["is-hidden"].toBool()) return;
    const QStringList commands = attributes["available-media-control-commands"].toStringList();
    if (!commands.isEmpty() && upTo(2) != 0)
        act(source + "/media-control/" + any(commands));
    else if (attributes.contains("input-descriptions"))
        act(source, "PATCH", {{"input-values", randomValues(QVariantMap{{"attributes", attributes}})}});
    else
        act(source, "PATCH",
            {{"gain", attributes["gain"].toDouble() * (1 + upTo(100)) / 100},
             {"name", QStringLiteral("Source %1").arg(upTo(99))}});
}

void Operator::remove() {
    const QString path = anyAdded(any(collections));
    if (!path.isEmpty()) act(path, "DELETE");
}

void Operator::undoAndRedo() {
    const int steps = 1 + upTo(5), back = upTo(3) == 0 ? upTo(steps) : steps;
    note(QStringLiteral("undo %1, redo %2").arg(steps).arg(back));
    for (int i = 0; i < steps; ++i) show_.press("ctrl+z");
    for (int i = 0; i < back; ++i) show_.press("ctrl+shift+z");
}

void Operator::save() {
    note("save");
    show_.press("ctrl+s");
}

void Operator::saveOnOtherDisk() {
    if (otherDisk_.isEmpty()) return save();
    const QString package =
        QStringLiteral("%1/Evening %2").arg(packages_.size() % 2 == 0 ? otherDisk_ : folder_).arg(packages_.size() + 1);
    note("save as " + package);
    show_.press("ctrl+shift+s");
    // When a window opens, the display misses that xdotool lets go of the keys, and would leave out the next S.
    VirtualDesktop::act({"windowactivate", "--sync", windowNamed("^Save$"), "sleep", "0.5", "keyup", "ctrl+shift+s",
                         "type", "--delay", "80", package});
    VirtualDesktop::press("Return");
    const QString saved = package + ".hyshow";
    for (const QDeadlineTimer patience(60'000); !QFile::exists(saved); QThread::msleep(100)) {
        if (!patience.hasExpired()) continue;
        // A letter got lost, and the program says that there is no such folder. Until that is read, it takes no keys.
        note("it was not saved there");
        return VirtualDesktop::press("Escape");
    }
    packages_.append(saved);
    // The one before the last is of no use any more.
    if (packages_.size() > 2) QDir(packages_[packages_.size() - 3]).removeRecursively();
}

void Operator::lookAtPicture() {
    act(any(QStringList{"/picture?format=png", "/picture?format=jpg&width=200"}), "GET");
}

void Operator::upsetSurroundings() {
    note(surroundings_.upset(size_t(upTo(int(surroundings_.count()) - 1))));
}

void Operator::holdUpSound() {
    note("the sound server is held up");
    surroundings_.holdUpSound();
}

void Operator::setTheStage() {
    for (int i = 0; i < 4; ++i) addSource();
    for (int i = 0; i < 4; ++i) addLayer();
    for (int i = 0; i < 2; ++i) addOutput();
}

void Operator::clearTheStage() {
    note("the stage is cleared");
    surroundings_.mend();
    for (const QString& collection : collections)
        for (const QString& path : addedTo(collection)) act(path, "DELETE");
}

} // namespace vela::testing
