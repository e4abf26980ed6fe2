#include "app/core/show/ShowNumbers.h"

#include "app/core/show/OutsideName.h"
#include "app/core/show/RemoteAddresses.h"
#include "app/core/show/Show.h"
#include "platform/data/Values.h"
#include "platform/threads/ThreadChecks.h"

#include <QRegularExpression>

namespace vela {

namespace {

const QString StoredKey = QStringLiteral("formerIdentifiers");
constexpr qsizetype MostFormer = 20;

const bool added = addShowAttachment<ShowNumbers>();

QString nameFor(const QString& number) {
    return "show " + number;
}

} // namespace

ShowNumbers::ShowNumbers(const Ref<Show>& show) : ShowAttachment(show) {}

ShowNumbers::~ShowNumbers() = default;

QStringList ShowNumbers::former() const {
    std::lock_guard lock(mutex_);
    return former_;
}

void ShowNumbers::begin() {
    requireMainThread();
    const auto owner = show();
    if (!owner || token_) return;
    for (const QString& number : QStringList(owner->identifier()) + former()) want(number);
    token_ = owner->observe(this, "uniqueIdentifier", Old | New, [this](const Change& change) {
        {
            std::lock_guard lock(mutex_);
            former_.prepend(change.oldValue.toString());
        }
        want(change.newValue.toString());
    });
    follow();
}

void ShowNumbers::cleanup() {
    token_.reset();
    names_.clear();
}

void ShowNumbers::want(const QString& number) {
    names_.push_back(std::make_unique<OutsideName>(nameFor(number), show(), [this] { follow(); }));
}

Ref<Show> ShowNumbers::showFor(const QString& number) {
    return OutsideName::holderOf(nameFor(number));
}

void ShowNumbers::take() {
    for (const auto& name : names_) name->take();
}

void ShowNumbers::follow() {
    const auto owner = show();
    if (!owner || names_.empty()) return;
    if (showFor(owner->identifier()) != owner) owner->uniqueIdentifier = Show::newUniqueIdentifier();
    QString other;
    for (const auto& name : names_)
        if (other.isEmpty()) other = name->nameOfHolder();
    if (takenBy() != other) takenBy = other;
}

QString ShowNumbers::ownAddress(const QString& address) const {
    static const QRegularExpression pattern(
        QStringLiteral("^(http://(?:127\\.0\\.0\\.1|localhost|\\[::1\\]):\\d+)?/api/v1/documents/(\\d+)(?![^/?#])"));
    const auto owner = show();
    const auto found = pattern.match(address);
    const QString port = httpUrlForEndpoint("/").section(':', 2).chopped(1);
    if (!owner || !former().contains(found.captured(2))) return address;
    if (found.hasCaptured(1) && found.captured(1).section(':', -1) != port) return address; // another program's
    return QString(address).replace(found.capturedStart(2), found.capturedLength(2), owner->identifier());
}

// That of a template is not the number of the show that is made of it.
void ShowNumbers::read(const QVariantMap& document) {
    const auto owner = show();
    QStringList read{document.value("uniqueIdentifier").toString()};
    for (const QVariant& number : listValue(document.value(StoredKey)).value_or(QVariantList()))
        read.append(number.toString());
    read.removeAll(QString());
    if (owner) read.removeAll(owner->identifier());
    std::lock_guard lock(mutex_);
    former_ = read;
}

// The show that it replaces may have drawn another number than is stored, by which phones steer it.
void ShowNumbers::takeOver(ShowAttachment& before) {
    const auto& known = static_cast<const ShowNumbers&>(before);
    const auto owner = show(), other = known.show();
    if (!owner || !other) return;
    QStringList numbers = known.former() + QStringList(owner->identifier()) + former();
    numbers.removeDuplicates();
    numbers.removeAll(other->identifier());
    owner->uniqueIdentifier = other->uniqueIdentifier();
    std::lock_guard lock(mutex_);
    former_ = numbers;
}

void ShowNumbers::write(QVariantMap& document, bool) const {
    const auto owner = show();
    QVariantList stored;
    for (const QString& number : QStringList(owner ? owner->identifier() : QString()) + former())
        if (number != document.value("uniqueIdentifier").toString() && !stored.contains(number.toInt()))
            stored.append(number.toInt());
    document.remove(StoredKey);
    if (!stored.isEmpty()) document.insert(StoredKey, stored.first(std::min(MostFormer, stored.size())));
}

} // namespace vela
