#pragma once

#include "platform/ui/ViewController.h"

class QTableWidget;
class QTableWidgetItem;

namespace vela {

// Edits one list of the NMMNDISettings that it represents: addresses or groups, each with a description. The public
// group is no row but a check box.
class NMMNDISettingsViewController : public ViewController {
public:
    // Without the key of that check box the list is one of addresses.
    NMMNDISettingsViewController(const QString& title, const QString& listKey, const QString& publicGroupKey = {});

private:
    QWidget* loadView() override;

    bool isOfGroups() const { return !publicGroupKey_.isEmpty(); }
    QVariantMap content() const;
    void setContent(const QVariantMap& content);
    void updateTable();
    void addEntry();
    void removeSelectedEntries();
    void takeEdit(const QTableWidgetItem& item);

    const QString listKey_, publicGroupKey_;
    QTableWidget* tableView_ = nullptr;
    QStringList shownKeys_;
    bool isFilling_ = false;
};

} // namespace vela
