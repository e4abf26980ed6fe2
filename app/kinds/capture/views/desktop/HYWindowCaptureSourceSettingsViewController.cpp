#include "app/base/shell/help/HYHelpButton.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/capture/desktop/HYWindowCaptureVideoSource.h"
#include "app/kinds/capture/views/desktop/HYWindowCaptureSourceCroppingViewController.h"
#include "app/window/sourcelist/HYSourceSettingsViewController.h"
#include "app/window/sourcelist/settings/GainRow.h"
#include "platform/capture/Screens.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/Views.h"

#include <QTextDocument>

namespace vela {

namespace {

// The windows on screen, listed anew whenever it opens. Each item stands for a window's dictionary.
class WindowPopUpButton : public PopUpButton {
public:
    void showWindows(const QVariantMap& chosen) {
        constexpr int leastSide = 64;
        chosen_ = chosen;
        clear();
        addItem("None");
        addSeparatorItem();
        auto windows = Screens::shared()->windows();
        std::ranges::stable_sort(windows, {},
                                 [](const WindowInfo& each) { return std::tie(each.ownerName, each.title); });
        const WindowInfo wanted = WindowInfo::fromDictionary(chosen);
        for (const WindowInfo& each : windows) {
            if (std::min(each.bounds.width(), each.bounds.height()) < leastSide) continue;
            addWindow(each, Screens::shared()->windowIcon(each.number, 16));
            if (each.isSameWindow(wanted)) setCurrentIndex(count() - 1);
        }
        if (currentIndex() > 0 || wanted.ownerName.isEmpty()) return;
        addWindow(wanted, {});
        setItemEnabled(count() - 1, false);
        setCurrentIndex(count() - 1);
    }
    void showPopup() override {
        showWindows(chosen_);
        PopUpButton::showPopup();
    }

private:
    void addWindow(const WindowInfo& window, const QImage& icon) {
        QString title = window.ownerName.isEmpty() ? "Unknown App" : window.ownerName;
        if (!window.title.isEmpty() && window.title != title) title += QStringLiteral(" – ") + window.title;
        addItem(title, window.toDictionary(), 0, icon.isNull() ? QIcon() : QIcon(QPixmap::fromImage(icon)));
        setItemData(count() - 1, title, Qt::ToolTipRole);
    }

    QVariantMap chosen_;
};

} // namespace

// Which window is captured, how it is cropped, and whether its program is heard.
class HYWindowCaptureSourceSettingsViewController : public HYSourceSettingsViewController {
    Ref<HYWindowCaptureVideoSource> captured() const { return source<HYWindowCaptureVideoSource>(); }

    QWidget* loadView() override {
        addAction("changeSelectedWindow:",
                  [this](const ActionSender&) { captured()->window = windows_->selectedObject().toMap(); });
        addAction("showCroppingPopover:", [this](const ActionSender& sender) { showCroppingPopover(sender); });
        addAction("chooseAgain:", [this](const ActionSender&) { captured()->chooseAgain(); });
        Form form(this, Form::Style::SourceCard);
        if (Screens::shared()->picksInDialog()) {
            form.button("Choose Window…", "chooseAgain:").note("The desktop asks when the source is shown.");
        } else {
            windows_ = new WindowPopUpButton;
            windows_->setAction("changeSelectedWindow:", this);
            form.row("Window:", windows_);
            updateViewOnChange({"window", "laterWindow"});
        }
        form.button("Crop…", "showCroppingPopover:");
        if (windows_ || captured()->captureWindowAudio()) { // the dialog does not tell whose window it is
            form.check("Window audio", "captureWindowAudio");
            addGainRow(form, captured()).shownIf("captureWindowAudio");
        }
        form.help(HYHelpButton::createWithHelpTopic("HYHTSourcesWindowCapture"));
        return form.view();
    }

    void viewWillAppear() override { updateView(); }
    void updateView() override {
        if (windows_ && captured()) windows_->showWindows(captured()->windowInfo().toDictionary());
    }

    void showCroppingPopover(const ActionSender& sender) {
        if (closeCurrentPopover() || (windows_ && captured()->window().isEmpty())) return;
        presentPopup(make<HYWindowCaptureSourceCroppingViewController>(captured()), sender.as<QWidget>());
    }

    WindowPopUpButton* windows_ = nullptr; // null where the desktop's dialog picks
};

static const bool added = addView<HYWindowCaptureVideoSource, HYWindowCaptureSourceSettingsViewController>();

} // namespace vela
