#pragma once

#include "platform/ui/WindowController.h"

namespace vela {

class Show;

// The comments window of one show. It floats above other windows unless the user says otherwise.
class HYCommentsWindowController : public WindowController {
public:
    explicit HYCommentsWindowController(const Ref<Show>& show) : show_(show) {}
    // Brings the show's own to the front, which is made when first asked for and closes with the show.
    static Ref<HYCommentsWindowController> showCommentsWindow(const Show& show);

protected:
    void windowDidLoad() override;

private:
    void updateWindowFloatingMode();

    const Weak<Show> show_;
    Token floatingObserver_, nameObserver_;
};

inline const QString HYUserDefaultsCommentWindowFloatingMode =
    QStringLiteral("HYUserDefaultsCommentWindowFloatingMode");

} // namespace vela
