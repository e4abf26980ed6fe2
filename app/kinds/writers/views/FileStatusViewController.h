#pragma once

#include "app/window/outputlist/OutputStatusViewController.h"

namespace vela {

class FileOutputSettings;
class FormRow;
class Label;

// The base of the status panes of outputs that write files. A kind answers "openURL:".
class FileStatusViewController : public OutputStatusViewController {
protected:
    // The path, and the button that shows it among the user's files.
    void addPath(FormRow& row);
    void showPath(const QUrl& url, const QString& without);
    static QString availableSpace(const FileOutputSettings& settings);

private:
    Label* URLView_ = nullptr;
};

} // namespace vela
