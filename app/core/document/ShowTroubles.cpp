#include "app/core/document/ShowTroubles.h"

#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/show/HYShowController.h"
#include "app/core/show/Show.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "platform/threads/Log.h"
#include "platform/threads/Queue.h"

namespace vela {

static const bool added = addShowAttachment<ShowTroubles>();

// Of each thing by itself: others may share its trouble for a while.
static NamedTroubles apart(const NamedTroubles& all) {
    NamedTroubles each;
    for (const NamedTrouble& one : all) {
        if (one.names.isEmpty()) each.append(one);
        for (const QString& name : one.names) each.append(NamedTrouble{{name}, one.trouble});
    }
    return each;
}

// Whether one of them is the same. A state may count something in its text, second by second.
static bool isAmong(const NamedTroubles& told, const NamedTrouble& one) {
    const bool isState = one.trouble.kind == Trouble::Kind::State;
    return std::ranges::any_of(told, [&](const NamedTrouble& each) {
        return each.names == one.names &&
               (each.trouble.text == one.trouble.text || (isState && each.trouble.subject == one.trouble.subject));
    });
}

NamedTroubles NamedTroubles::without(const NamedTroubles& others) const {
    NamedTroubles rest = apart(*this);
    rest.removeIf([known = apart(others)](const NamedTrouble& one) { return isAmong(known, one); });
    return rest;
}

// For whoever looks the next morning: by then it may be over.
static void logChanges(const NamedTroubles& before, const NamedTroubles& now) {
    for (const NamedTrouble& one : now.without(before)) velaLog(LogGeneral, 1, "Trouble: " + one.text());
    for (const NamedTrouble& one : before.without(now)) velaLog(LogGeneral, 1, "Over: " + one.text());
}

QString NamedTrouble::text() const {
    return names.isEmpty() ? trouble.text
                           : QStringLiteral("“%1”: %2").arg(names.join(QStringLiteral("”, “")), trouble.text);
}

void NamedTroubles::add(const QString& name, const Trouble& trouble) {
    for (NamedTrouble& known : *this) {
        const auto isRepeated = [&](const QString& one) {
            return NamedTrouble{{one}, known.trouble}.text() == trouble.text;
        };
        if (std::ranges::any_of(known.names, isRepeated)) return; // an output tells it of a source that it needs
        if (known.trouble.text != trouble.text || known.names.isEmpty()) continue;
        if (!known.names.contains(name)) known.names.append(name);
        return;
    }
    append({name.isEmpty() ? QStringList() : QStringList(name), trouble});
}

void NamedTroubles::add(const QString& name, const Troubles& record) {
    for (const Trouble& trouble : record.shown())
        if (trouble.weight != Trouble::Weight::Note) add(name, trouble);
}

QString NamedTroubles::toolTip() const {
    QStringList lines;
    for (const NamedTrouble& one : *this) lines << one.text() << one.trouble.advice;
    lines.removeAll(QString());
    return lines.join(u'\n');
}

QStringList titlesApart(const QList<Ref<HYOutputDestination>>& outputs) {
    QStringList given, apart;
    for (const auto& output : outputs) given.append(output->title());
    for (const QString& title : std::as_const(given)) {
        QString own = title;
        for (int number = 2; apart.contains(own) || (own != title && given.contains(own)); ++number)
            own = QStringLiteral("%1 (%2)").arg(title).arg(number);
        apart.append(own);
    }
    return apart;
}

NamedTroubles ShowTroubles::beforeOutputs(const Show& show) {
    NamedTroubles found;
    found.add({}, *show.showController->troubles());
    for (const auto& source : show.sourceRepository->sources())
        if (!source->troubles->isEmpty() && !show.sourceRepository->uses.uses(source).isEmpty())
            found.add(source->name(), *source->troubles());
    return found;
}

void ShowTroubles::activate() {
    const auto owner = show();
    tokens_.push_back(owner->sourceRepository->observe(this, "sources", New | Old | Initial,
                                                       [this](const Change& change) { sourcesDidChange(change); }));
    tokens_.push_back(follow(*owner->showController, "troubles.shown"));
    for (const char* keyPath : {"arrangedObjects.troubles.shown", "arrangedObjects.name",
                                "arrangedObjects.settingsController.arrangedObjects.allSources"})
        tokens_.push_back(follow(*owner->layers->layersController, keyPath));
    for (const char* keyPath : {"outputDestinations.troubles.shown", "outputDestinations.title"})
        tokens_.push_back(follow(*owner->outputDestinationManager, keyPath));
}

void ShowTroubles::cleanup() {
    tokens_.clear();
    ofSources_.clear();
}

Token ShowTroubles::follow(Object& object, const char* keyPath) {
    return object.observe(this, keyPath, Initial, [this](const Change&) { updateSoon(); });
}

// Each by itself. A path through their list asks all of them whenever one comes or goes, and with a folder of photos
// the show would obey nobody for a minute.
void ShowTroubles::sourcesDidChange(const Change& change) {
    for (const auto& gone : change.old<QList<Ref<HYSource>>>()) ofSources_.erase(gone.get());
    for (const auto& source : change.value<QList<Ref<HYSource>>>())
        for (const char* keyPath : {"troubles.shown", "tallyState", "name"}) // the second: whether anything uses it
            ofSources_[source.get()].push_back(follow(*source, keyPath));
    updateSoon();
}

// Many sources and outputs change together.
void ShowTroubles::updateSoon() {
    if (willUpdate_.exchange(true)) return;
    Queue::main().after(Seconds(0.1), [weak = weakOf(this)] {
        const auto self = weak.lock();
        if (!self) return;
        self->willUpdate_ = false;
        self->update();
    });
}

void ShowTroubles::update() {
    const auto owner = show();
    if (!owner || tokens_.empty()) return;
    NamedTroubles found = beforeOutputs(*owner);
    for (const auto& layer : owner->layers->layers()) found.add(layer->name(), *layer->troubles());
    const auto outputs = owner->outputDestinationManager->toArray();
    const QStringList titles = titlesApart(outputs);
    for (qsizetype index = 0; index < outputs.size(); ++index) found.add(titles[index], *outputs[index]->troubles());
    std::ranges::stable_sort(found, std::ranges::greater(), [](const NamedTrouble& one) { return one.trouble.weight; });
    if (found != shown()) {
        logChanges(shown(), found);
        shown = found;
    }

    QMap<QString, NamedTroubles> byLayer;
    for (const auto& layer : owner->layers->layers()) {
        NamedTroubles own;
        own.add({}, *layer->troubles());
        if (!own.isEmpty()) byLayer[layer->identifier()] = own;
    }
    for (const auto& source : owner->sourceRepository->sources()) {
        NamedTroubles own;
        own.add(source->name(), *source->troubles());
        if (own.isEmpty()) continue;
        for (const auto& layer : owner->layers->layers())
            if (!layer->layerSettingsUsingSource(*source).isEmpty()) byLayer[layer->identifier()] += own;
    }
    if (byLayer != ofLayers()) ofLayers = byLayer;
}

} // namespace vela
