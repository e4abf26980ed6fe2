#include "libs/cardencoder/CheckedCards.h"

#include "platform/data/UserDefaults.h"
#include "platform/threads/Log.h"

#include <QFile>

namespace vela {

namespace {

const QString answersKey = QStringLiteral("GraphicsCardEncoders"), passed = QStringLiteral("passed"),
              tooSlow = QStringLiteral("was too slow, perhaps as it had other work");
constexpr Seconds patienceWithDrivers(5), patienceWithTrial(20);

QString sizeOf(const CardRequest& stream) {
    return QStringLiteral("%1 × %2").arg(stream.width).arg(stream.height);
}

QVariantMap allAnswers() {
    return UserDefaults::standard().value(answersKey).toMap();
}

QString answerFor(const QString& card, const CardRequest& stream) {
    return allAnswers()[card].toMap()[sizeOf(stream)].toString();
}

void setAnswer(const QString& card, const CardRequest& stream, const QString& answer) {
    UserDefaults::standard().updateValue(answersKey, [&](const QVariant& stored) {
        QVariantMap answers = stored.toMap(), ofCard = answers[card].toMap();
        ofCard[sizeOf(stream)] = answer;
        answers[card] = ofCard;
        return answers;
    });
}

// Another one after the machine was started anew.
QString beingChecked() {
    QFile file(QStringLiteral("/proc/sys/kernel/random/boot_id"));
    return QStringLiteral("being checked since start ") +
           (file.open(QFile::ReadOnly) ? QString::fromLatin1(file.readAll().trimmed()) : QString());
}

CardRequest asKind(CardRequest request, CardRequest::Kind kind) {
    request.kind = kind;
    return request;
}

// Tries one way after the other until `use` is content with the card.
void withEachCard(const CardRequest& stream,
                  const std::function<bool(std::unique_ptr<CardProcess>&, const QString& name)>& use) {
    for (const QString& way : CardProcess::waysToCards()) {
        auto process = CardProcess::start(way, {stream.width, stream.height});
        if (!process) return;
        const auto name = process->ask({.kind = CardRequest::Name}, patienceWithDrivers);
        if (name && use(process, QString::fromUtf8(name->bytes))) return;
    }
}

} // namespace

CardRequest requestLike(const VideoEncoder& processors, const VideoEncoderSettings& settings) {
    const FormatDescription& format = *processors.format();
    const QByteArray head = format.codecConfiguration.leftJustified(4); // version, profile, constraints, level
    return {.width = format.dimensions.width(),
            .height = format.dimensions.height(),
            .bitRate = settings.constantBitRate > 0 ? settings.constantBitRate : settings.averageBitRate,
            .profile = uint8_t(head[1]),
            .level = uint8_t(head[3]),
            .frameRate = settings.expectedFrameRate,
            .keyFrameInterval = settings.maxKeyFrameIntervalDuration,
            .isConstantRate = settings.constantBitRate > 0};
}

void checkCards(QSize size, const VideoEncoderSettings& settings) {
    const auto processors = VideoEncoder::create(fourCharCode("avc1"), size, settings);
    if (!processors) return;
    const CardRequest stream = requestLike(**processors, settings);
    withEachCard(stream, [&](const auto& process, const QString& card) {
        // A program that ended meanwhile tells nothing; a machine that did may have been stopped by the driver.
        const QString answer = answerFor(card, stream);
        if (!answer.isEmpty() && answer != beingChecked() && answer != tooSlow) return answer == passed;
        setAnswer(card, stream, beingChecked());
        UserDefaults::standard().synchronize();
        const auto result = process->ask(asKind(stream, CardRequest::Try), patienceWithTrial);
        const bool isFast = result && result->bytes.toDouble() * stream.frameRate < 1;
        setAnswer(card, stream, isFast ? passed : result ? tooSlow : result.error().localizedDescription());
        velaLog(LogStreaming, 3,
                QStringLiteral("Encoder of %1 at %2: %3").arg(card, sizeOf(stream), answerFor(card, stream)));
        return isFast;
    });
}

OpenCard openCheckedCard(CardRequest stream) {
    OpenCard open;
    const QVariantMap answers = allAnswers();
    if (std::ranges::none_of(answers, [&](const QVariant& card) { return card.toMap()[sizeOf(stream)] == passed; }))
        return open;
    withEachCard(stream, [&](auto& process, const QString& card) {
        if (answerFor(card, stream) != passed) return false;
        if (const auto opened = process->ask(asKind(stream, CardRequest::Open), patienceWithDrivers); !opened) {
            forgetCard(card);
            return false;
        }
        open = {std::move(process), card};
        return true;
    });
    return open;
}

void forgetCard(const QString& name) {
    UserDefaults::standard().updateValue(answersKey, [&](const QVariant& stored) {
        QVariantMap answers = stored.toMap();
        answers.remove(name);
        return answers;
    });
}

QStringList reportOnCards() {
    QStringList lines;
    const QVariantMap answers = allAnswers();
    for (auto card = answers.begin(); card != answers.end(); ++card) {
        const QVariantMap sizes = card->toMap();
        for (auto size = sizes.begin(); size != sizes.end(); ++size)
            lines += QStringLiteral("%1, %2: %3").arg(card.key(), size.key(), size->toString());
    }
    return lines;
}

} // namespace vela
