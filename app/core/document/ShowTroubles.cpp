#include "app/core/document/ShowTroubles.h"

#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/show/HYShowController.h"
#include "app/core/show/Show.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "platform/threads/Queue.h"

namespace vela {

static const bool added = addShowAttachment<ShowTroubles>();

QString NamedTrouble::text() const {
    return names.isEmpty() ? trouble.text
                           : QStringLiteral("“%1”: %2").arg(names.join(QStringLiteral("”, “")), trouble.text);
}

void NamedTroubles::add(const QString& name, const Trouble& trouble) {
    for (NamedTrouble& known : *this) {
        if (known.text() == trouble.text) return; // an output tells it of a source that it needs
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

QStringList titlesApart(const QList<Ref<HYOutputDestination>>& outputs) {
    QStringList titles;
    QMap<QString, int> counts;
    for (const auto& output : outputs) {
        const QString title = output->title();
        const int count = ++counts[title];
        titles.append(count == 1 ? title : QStringLiteral("%1 (%2)").arg(title).arg(count));
    }
    return titles;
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
    const auto follow = [this](Object& object, const char* keyPath) {
        tokens_.push_back(object.observe(this, keyPath, Initial, [this](const Change&) { updateSoon(); }));
    };
    follow(*owner->showController, "troubles.shown");
    follow(*owner->sourceRepository, "sources.troubles.shown");
    follow(*owner->sourceRepository, "sources.tallyState"); // whether anything uses it
    follow(*owner->outputDestinationManager, "outputDestinations.troubles.shown");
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
    const auto outputs = owner->outputDestinationManager->toArray();
    const QStringList titles = titlesApart(outputs);
    for (qsizetype index = 0; index < outputs.size(); ++index) found.add(titles[index], *outputs[index]->troubles());
    std::ranges::stable_sort(found, std::ranges::greater(), [](const NamedTrouble& one) { return one.trouble.weight; });
    const auto isSame = [](const NamedTrouble& one, const NamedTrouble& other) {
        return one.names == other.names && one.trouble.looksLike(other.trouble);
    };
    if (!std::ranges::equal(found, shown(), isSame)) shown = found;

    QMap<QString, QStringList> byLayer;
    for (const auto& source : owner->sourceRepository->sources()) {
        NamedTroubles own;
        if (!source->troubles->isEmpty()) own.add(source->name(), *source->troubles());
        if (own.isEmpty()) continue;
        for (const auto& layer : owner->layers->layers())
            if (!layer->layerSettingsUsingSource(*source).isEmpty())
                for (const NamedTrouble& one : std::as_const(own)) byLayer[layer->identifier()].append(one.text());
    }
    if (byLayer != ofLayers()) ofLayers = byLayer;
}

} // namespace vela
