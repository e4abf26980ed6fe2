#include "app/base/uikit/controls/kit/UnlockRow.h"

#include "app/base/uikit/controls/kit/Form.h"
#include "platform/data/Secrets.h"
#include "platform/ui/Button.h"

namespace vela {

UnlockRow::UnlockRow(const QString& missing, QWidget* parent)
    : WarningRow(parent), missing_(missing), unlock_(new Button("Unlock")) {
    unlock_->setObjectName("unlock");
    connect(unlock_, &Button::clicked, this, [] { Secrets::shared().askToUnlock(); });
    addWidget(unlock_);
}

void UnlockRow::setObstacle(const Error& obstacle) {
    unlock_->setVisible(obstacle.is(SecretErrorDomain, SecretsLocked));
    obstacle ? setMessage(Kind::Warning, missing_, obstacle.localizedDescription()) : clear();
}

FormRow& addUnlockRow(Form& form, const QString& missing, const QString& key) {
    auto* message = new UnlockRow(missing);
    FormRow& row = form.wide(message);
    return row.follow(key, [&row, message](const QVariant& value) {
        const Error obstacle = value.value<Error>();
        message->setObstacle(obstacle);
        row.setVisible(bool(obstacle));
    });
}

} // namespace vela
