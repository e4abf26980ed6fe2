#pragma once

#include "controls/kit/FormRow.h"
#include "ui/TextField.h"

namespace vela {

// Tells below the row why its number field does not take a letter, until typing goes on or ends. Other errors stay.
inline void explainRefusedLetters(FormRow& row, TextField& field) {
    const QString reason = QStringLiteral("Must be a number.");
    QObject::connect(&field, &TextField::inputRejected, &row, [&row, reason] {
        if (row.error().isEmpty()) row.setError(reason);
    });
    const auto takeBack = [&row, reason] {
        if (row.error() == reason) row.setError({});
    };
    QObject::connect(&field, &TextField::valueEdited, &row, takeBack);
    QObject::connect(&field, &TextField::editingFinished, &row, takeBack);
}

} // namespace vela
