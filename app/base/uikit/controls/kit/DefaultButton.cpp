#include "app/base/uikit/controls/kit/DefaultButton.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/Fonts.h"

namespace vela {

Button* defaultButton(const QString& title, const QString& action) {
    auto* button = new Button(title, action);
    button->setObjectName(action);
    button->setFont(themeFont(Font::Header));
    QPalette colors = button->palette();
    for (auto group : {QPalette::Active, QPalette::Inactive})
        colors.setColor(group, QPalette::Button, HYTheme::sharedTheme().selectionColor);
    button->setPalette(colors);
    return button;
}

} // namespace vela
