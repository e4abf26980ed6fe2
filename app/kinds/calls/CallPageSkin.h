#pragma once

#include "app/core/show/ShowAttachment.h"
#include "platform/object/Property.h"

#include <QColor>
#include <QImage>

namespace vela {

// How the page looks on which a show's guests call. Its keys "title", "welcomeText", "backgroundColor" and "textColor"
// (QColors) and "logo" (PNG data) are read, observed and written by name, with undo. Main thread.
class CallPageSkin : public ShowAttachment {
public:
    using ShowAttachment::ShowAttachment;

    // As it is stored, with the keys that we don't know.
    Property<QVariantMap> velaDialUIEditorPropertyList{this, "velaDialUIEditorPropertyList"};
    // Made as small as the page shows it. Null removes it.
    void setLogo(const QImage& logo);
    // As the page takes it.
    QVariantMap pageRepresentation() const;

    void read(const QVariantMap& document) override;
    void write(QVariantMap& document, bool isTemplate) const override;

    bool hasKey(const QString& key) const override;
    QVariant valueForUndefinedKey(const QString& key) const override;
    bool setValueForUndefinedKey(const QString& key, const QVariant& value) override;
    QStringList keyPathsAffecting(const QString& key) const override;

protected:
    void setup() override;

private:
    std::vector<Token> undoTokens_;
    bool isReading_ = false;
    std::atomic<bool> isSet_ = false;
};

} // namespace vela
