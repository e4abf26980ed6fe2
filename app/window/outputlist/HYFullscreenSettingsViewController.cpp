#include "app/base/uikit/controls/panes/HYHeightCollapsibleViewController.h"
#include "app/core/outputs/kinds/HYFullscreenOutputDestination.h"
#include "app/window/outputlist/OutputForm.h"
#include "platform/ui/Views.h"
#include "platform/ui/pictures/ScreenNames.h"

#include <QGuiApplication>
#include <QScreen>

namespace vela {

namespace {

class HYFullscreenSettingsViewController : public HYHeightCollapsibleViewController {
public:
    explicit HYFullscreenSettingsViewController(const Ref<HYFullscreenSettings>& settings) : settings_(settings) {}

private:
    QWidget* loadView() override {
        Form form(this);
        FormRow& screen = form.bindTo(refOf(this))
                              .choiceFollowing("Screen:", "representedObject.screenName", "screens", "title", "name")
                              .note("Counts from the next start. Escape ends the full screen.");
        screen.follow("representedObject.screenName", [this](const QVariant&) { updateScreens(); });
        for (const auto signal : {&QGuiApplication::screenAdded, &QGuiApplication::screenRemoved})
            QObject::connect(
                qGuiApp, signal, &screen,
                [weak = weakOf(this)] {
                    if (const auto self = weak.lock()) self->updateScreens();
                },
                Qt::QueuedConnection);
        addVideoChooser(form.bindToRepresentedObject(), *settings_);
        addShowOptions(form);
        form.help(helpButton("HYHTFullscreenSettings"));
        return form.view();
    }

    void updateScreens() {
        const QString chosen = settings_->screenName;
        const auto entry = [](const QString& title, const QString& name) {
            return QVariantMap{{"title", title}, {"name", toVariant(name)}};
        };
        QVariantList entries{entry("Automatic", chosen.isEmpty() ? chosen : QString())};
        bool isThere = chosen.isEmpty();
        for (const QScreen* screen : QGuiApplication::screens()) {
            const QSize size = screen->size() * screen->devicePixelRatio();
            const QString name = nameOf(screen);
            if (name.isEmpty()) continue;
            entries.append(entry(QStringLiteral("%1 (%2 × %3)").arg(name).arg(size.width()).arg(size.height()), name));
            isThere |= name == chosen;
        }
        if (!isThere) entries.append(entry(chosen + " (unavailable)", chosen));
        if (entries != screens_()) screens_ = entries;
    }

    const Ref<HYFullscreenSettings> settings_;
    ListProperty<QVariant> screens_{this, "screens"};
};

const bool added = addView<HYFullscreenSettings, HYFullscreenSettingsViewController>();

} // namespace

} // namespace vela
