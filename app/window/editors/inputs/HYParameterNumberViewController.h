#pragma once

#include "app/window/editors/inputs/HYParameterViewController.h"

namespace vela {

class LXJogWheel;

// A number, a duration or an index without names: a field, and a wheel between the limits. The wheel keeps to them;
// what is typed is passed on as it is.
class HYParameterNumberViewController : public HYParameterViewController {
public:
    using HYParameterViewController::HYParameterViewController;

protected:
    // How the input is shown and turned. All numbers are in the input's own unit.
    struct Scale {
        QString pattern = QStringLiteral("0.##"), unit;
        std::optional<ValueTransformer> transformer; // to what is shown
        double step = 1, doubleClickValue = 0;
        QString noMinimum = QStringLiteral("-∞"), noMaximum = QStringLiteral("+∞");
    };
    virtual Scale scale() const;
    std::optional<double> ownStep() const;

    QWidget* loadView() override;
};

// A position or a length, which the composition counts in halves of the frame and the user in pixels.
class HYParameterNembaCoordsViewController : public HYParameterNumberViewController {
public:
    using HYParameterNumberViewController::HYParameterNumberViewController;

protected:
    Scale scale() const override;
};

// A field for a number, to be added to a row.
HYTextFieldWithContextMenu* makeNumberField(const QString& pattern, const QString& unit);

} // namespace vela
