#pragma once

#include "platform/ui/WindowController.h"

namespace vela {

// The application's one window from which shows are begun and opened. It goes when a show has come.
class HYNewDocumentWindowController : public WindowController {
public:
    static HYNewDocumentWindowController& shared();

protected:
    QWidget* loadWindow() override;
    void windowDidLoad() override;

private:
    Token documentsToken_;
};

} // namespace vela
