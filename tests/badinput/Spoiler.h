#pragma once

#include <QDateTime>
#include <QVariant>
#include <functional>
#include <random>

namespace vela::testing {

// Spoils good input at random, in the same way for the same seed.
class Spoiler {
public:
    explicit Spoiler(uint64_t seed) : random_(seed) {}

    // Spoils bytes: some are changed, cut out, repeated, or replaced by a word that means something there.
    QByteArray bytes(QByteArray good, const QList<QByteArray>& words = {});
    // Spoils a tree of lists and dictionaries: some values are exchanged, gone or of another kind.
    QVariant tree(const QVariant& good);
    QVariantMap dictionary(const QVariantMap& good);

    size_t below(size_t limit) { return std::uniform_int_distribution<size_t>(0, limit - 1)(random_); }
    template <typename List> decltype(auto) oneOf(const List& list) { return list[below(std::size(list))]; }

private:
    QVariant spoilt(const QVariant& node, double likelihood);
    QVariant oddValue();

    std::mt19937_64 random_;
    QVariantList known_; // values of the tree at hand
};

// Feeds input after input until the time is over. If one ends the program, its number is told: the seed that makes it
// the first one.
void spoilAgainAndAgain(const std::function<void(Spoiler&)>& feed);

} // namespace vela::testing
