#pragma once

#include "platform/ui/WindowController.h"

#include <QUrl>

namespace vela {

class FormRow;
class HYDocument;

// The sheet in which the user names and describes a template. It is accepted only with a name that is free, or whose
// template the user wants replaced. It touches no file: the old template stays until the new one is whole.
class HYSaveAsTemplateController : public WindowController {
public:
    // Shows the sheet on the window, and writes the template if the user wants it.
    static void saveAsTemplate(const Ref<HYDocument>& document, QWidget* window);

    Property<QString> templateName{this, "templateName"}, templateDescription{this, "templateDescription"};
    QUrl fileURL() const;

protected:
    QWidget* loadWindow() override;

private:
    void ok();
    void refuse(const QString& reason);
    void replace();

    FormRow* nameRow_ = nullptr;
};

} // namespace vela
