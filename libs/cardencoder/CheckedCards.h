#pragma once

#include "libs/cardencoder/CardProcess.h"

namespace vela {

// No graphics card encodes a stream before somebody has looked at its pictures. The answer is kept for each card,
// driver, version and kind of stream. From any thread, but each call waits for drivers.

// How a card is to encode what the processor's encoder would make with these settings.
CardRequest requestLike(const VideoEncoder& processors, const VideoEncoderSettings& settings);

// Checks the cards for streams of that kind until one does well, unless the answers are there already. Not on air: a
// faulty driver may hold up the whole machine.
void checkCards(QSize size, VideoEncoderSettings settings);

struct OpenCard {
    std::unique_ptr<CardProcess> process; // null without one that has done well
    QString name;
};
OpenCard openCheckedCard(const CardRequest& stream);
// It could not keep up with that kind of stream, perhaps as it had others. It is tried again at the next start.
void noteSlowCard(const QString& name, const CardRequest& stream);
// The application quits: what becomes of the machine during a check from now on is no fault of the card's.
void giveUpChecks();
// It has failed with a stream, and is left alone for a month, or until it has another driver.
void distrustCard(const QString& name, const QString& failure);

// A line for each card and kind of stream, with the answer.
QStringList reportOnCards();

} // namespace vela
