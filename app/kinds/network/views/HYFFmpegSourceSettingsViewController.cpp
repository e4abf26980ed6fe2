#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/network/HYFFmpegSource.h"
#include "app/kinds/network/views/NetworkSourceSettings.h"
#include "platform/ui/Labels.h"
#include "platform/ui/TextField.h"
#include "platform/ui/Views.h"

namespace vela {

class HYFFmpegSourceSettingsViewController : public NetworkSourceSettings {
    void addRows(Form& form) override {
        auto* field = new TextField;
        field->setPlaceholderText("Arguments: -i rtsp://…");
        FormRow& row = form.row({}, field, "ffmpegArguments")
                           .toolTip("Passwords and passphrases are saved so that only you can read them.");
        row.label()->hide(); // it needs the whole width
        QObject::connect(field, &TextField::valueCommitted, field, [this, &row] {
            if (row.error().isEmpty()) source<HYFFmpegSource>()->agree();
        });

        // All arguments, so that the user knows what is allowed.
        QLabel* whole = wrappingLabel({}, Font::Note, Tone::Primary);
        form.wide(whole)
            .follow("ffmpegArguments", [whole](const QVariant& text) { whole->setText(breakable(text.toString())); })
            .shownIf("needsAgreement");
    }
    QString warning() const override {
        return QStringLiteral("These arguments were not typed here. They can read and overwrite your files.");
    }
    QString helpTopic() const override { return QStringLiteral("HYHTSourcesFFmpeg"); }
};

static const bool added = addView<HYFFmpegSource, HYFFmpegSourceSettingsViewController>();

} // namespace vela
