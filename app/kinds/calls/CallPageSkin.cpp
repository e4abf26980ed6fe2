#include "app/kinds/calls/CallPageSkin.h"

#include "app/core/show/Field.h"
#include "app/core/show/Show.h"
#include "app/core/undo/HYUndoManager.h"
#include "platform/data/Values.h"

#include <QBuffer>

namespace vela {

namespace {

const bool added = addShowAttachment<CallPageSkin>();

const QString storedKey = QStringLiteral("velaDialPreferences");
const QStringList ownKeys{"title", "welcomeText", "backgroundColor", "textColor", "logo"};
// Limits that keep a skin within what the call service takes.
constexpr QSize logoSize(480, 96);
constexpr qsizetype largestLogo = 300'000, longestText = 2000;

} // namespace

void CallPageSkin::setup() {
    static const Fields undone{{.key = "velaDialUIEditorPropertyList", .undoName = "Change velaDial Settings"}};
    undoTokens_ = undone.registerUndo(*this, [this]() -> Ref<UndoManager> {
        const auto owner = show();
        return owner && !isReading_ ? owner->undoManager() : nullptr;
    });
}

void CallPageSkin::read(const QVariantMap& document) {
    const auto stored = mapValue(document[storedKey]);
    if (!stored) return;
    isReading_ = isSet_ = true;
    velaDialUIEditorPropertyList = *stored;
    isReading_ = false;
}

void CallPageSkin::write(QVariantMap& document, bool) const {
    if (isSet_) document[storedKey] = velaDialUIEditorPropertyList();
}

void CallPageSkin::setLogo(const QImage& logo) {
    const bool fits = logo.width() <= logoSize.width() && logo.height() <= logoSize.height();
    const QImage small = fits ? logo : logo.scaled(logoSize, Qt::KeepAspectRatio, Qt::SmoothTransformation);
    QBuffer png;
    if (!small.isNull()) small.convertToFormat(QImage::Format_ARGB32).save(&png, "PNG");
    setValueForKey("logo", png.data());
}

QVariantMap CallPageSkin::pageRepresentation() const {
    const QByteArray logo = valueForKey("logo").toByteArray();
    QVariantMap skin{{"logo", logo.size() <= largestLogo ? QString::fromLatin1(logo.toBase64()) : QString("")}};
    for (const char* key : {"title", "welcomeText"}) skin[key] = valueForKey(key).toString().left(longestText);
    for (const char* key : {"backgroundColor", "textColor"}) skin[key] = valueForKey(key).value<QColor>().name();
    return skin;
}

bool CallPageSkin::hasKey(const QString& key) const {
    return ownKeys.contains(key) || ShowAttachment::hasKey(key);
}

QVariant CallPageSkin::valueForUndefinedKey(const QString& key) const {
    if (!ownKeys.contains(key)) return ShowAttachment::valueForUndefinedKey(key);
    const QVariant stored = velaDialUIEditorPropertyList().value(key);
    if (key == "logo") return dataValue(stored).value_or(QByteArray());
    const QString text = stringValue(stored).value_or("");
    if (!key.endsWith("Color")) return text;
    return QColor(QColor::isValidColorName(text) ? text : key == "textColor" ? "#eeeeee" : "#303030");
}

bool CallPageSkin::setValueForUndefinedKey(const QString& key, const QVariant& value) {
    if (!ownKeys.contains(key)) return ShowAttachment::setValueForUndefinedKey(key, value);
    const QVariant plain = key == "logo"           ? QVariant(value.toByteArray())
                           : key.endsWith("Color") ? QVariant(value.value<QColor>().name())
                                                   : QVariant(value.toString());
    QVariantMap all = velaDialUIEditorPropertyList;
    if (value == valueForUndefinedKey(key)) return true;
    all[key] = plain;
    isSet_ = true;
    velaDialUIEditorPropertyList = all;
    return true;
}

QStringList CallPageSkin::keyPathsAffecting(const QString& key) const {
    return ownKeys.contains(key) ? QStringList{velaDialUIEditorPropertyList.name()}
                                 : ShowAttachment::keyPathsAffecting(key);
}

} // namespace vela
