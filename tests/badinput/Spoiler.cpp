#include "Spoiler.h"

#include <QElapsedTimer>
#include <csignal>
#include <gtest/gtest.h>
#include <limits>
#include <unistd.h>

extern "C" [[gnu::weak]] void __sanitizer_set_death_callback(void (*)());

namespace vela::testing {
namespace {

int nodesIn(const QVariant& node) {
    int count = 1;
    if (node.typeId() == QMetaType::QVariantList)
        for (const QVariant& child : node.toList()) count += nodesIn(child);
    if (node.typeId() == QMetaType::QVariantMap)
        for (const QVariant& child : node.toMap()) count += nodesIn(child);
    return count;
}

void collect(const QVariant& node, QVariantList& into) {
    into.append(node);
    if (node.typeId() == QMetaType::QVariantList)
        for (const QVariant& child : node.toList()) collect(child, into);
    if (node.typeId() == QMetaType::QVariantMap)
        for (const QVariant& child : node.toMap()) collect(child, into);
}

std::atomic<uint64_t> seedAtHand;

void tellSeed() {
    char text[64];
    const int length =
        std::snprintf(text, sizeof text, "\nVELA_BAD_INPUT_SEED=%llu\n", // as the standard says, not safe
                      static_cast<unsigned long long>(seedAtHand));      // in a handler; it works
    (void)!write(STDERR_FILENO, text, size_t(length));
}

void tellSeedAtDeath() {
    if (__sanitizer_set_death_callback) return __sanitizer_set_death_callback(tellSeed);
    for (int signal : {SIGSEGV, SIGABRT, SIGFPE, SIGILL, SIGBUS})
        std::signal(signal, [](int fatal) {
            tellSeed();
            std::signal(fatal, SIG_DFL);
            std::raise(fatal);
        });
}

uint64_t setting(const char* name, uint64_t otherwise) {
    bool isSet = false;
    const uint64_t value = qEnvironmentVariable(name).toULongLong(&isSet);
    return isSet ? value : otherwise;
}

} // namespace

QByteArray Spoiler::bytes(QByteArray good, const QList<QByteArray>& words) {
    for (size_t changes = 1 + below(6); changes > 0 && !good.isEmpty(); --changes) {
        const qsizetype at = qsizetype(below(size_t(good.size())));
        const qsizetype length = 1 + qsizetype(below(size_t(std::min<qsizetype>(good.size() - at, 64))));
        switch (below(7)) {
        case 0:
            good[at] = char(below(256));
            break;
        case 1:
            good[at] = good[at] ^ char(1 << below(8));
            break;
        case 2:
            good.remove(at, length);
            break;
        case 3:
            good.insert(at, good.mid(at, length).repeated(1 + int(below(20))));
            break;
        case 4:
            good.truncate(at);
            break;
        case 5:
            good.replace(at, length, QByteArray(length, oneOf(QByteArray("\0\xff\x7f\x80 ", 5))));
            break;
        default:
            if (!words.isEmpty()) good.replace(at, length, oneOf(words));
        }
    }
    return good;
}

QVariant Spoiler::oddValue() {
    static const QVariantList odd{0,
                                  -1,
                                  true,
                                  std::numeric_limits<qlonglong>::max(),
                                  std::numeric_limits<qlonglong>::min(),
                                  1e308,
                                  -0.0,
                                  1e-300,
                                  std::numeric_limits<double>::infinity(),
                                  std::numeric_limits<double>::quiet_NaN(),
                                  "",
                                  "../../x",
                                  "%s%n%1",
                                  QString(70000, 'x'),
                                  QString(QChar(0xD800)),
                                  "{0, 0}",
                                  "{{1e9, -1e9}, {1e99, nan}}",
                                  QByteArray("\0\1", 2),
                                  QDateTime::fromSecsSinceEpoch(-1),
                                  QVariantList(),
                                  QVariantMap()};
    return oneOf(odd);
}

QVariant Spoiler::spoilt(const QVariant& node, double likelihood) {
    const bool isHit = std::bernoulli_distribution(likelihood)(random_);
    if (isHit && below(2) == 0) return below(2) == 0 ? oddValue() : oneOf(known_);
    if (node.typeId() == QMetaType::QVariantList) {
        QVariantList list;
        for (const QVariant& child : node.toList()) list.append(spoilt(child, likelihood));
        if (isHit && !list.isEmpty()) {
            const qsizetype at = qsizetype(below(size_t(list.size())));
            if (below(2) == 0)
                list.removeAt(at);
            else
                for (size_t copies = 1 + below(30); copies > 0; --copies) list.append(list[at]);
        }
        return list;
    }
    if (node.typeId() == QMetaType::QVariantMap) {
        QVariantMap map;
        const QVariantMap children = node.toMap();
        for (auto [key, child] : children.asKeyValueRange()) map[key] = spoilt(child, likelihood);
        if (isHit && !map.isEmpty()) {
            const QString key = map.keys()[qsizetype(below(size_t(map.size())))];
            const QVariant child = map.take(key);
            if (below(2) == 0) map[key + 'x'] = child;
        }
        return map;
    }
    return isHit ? oddValue() : node;
}

QVariant Spoiler::tree(const QVariant& good) {
    known_.clear();
    collect(good, known_);
    return spoilt(good, double(1 + below(5)) / nodesIn(good));
}

QVariantMap Spoiler::dictionary(const QVariantMap& good) {
    return tree(good).toMap();
}

void spoilAgainAndAgain(const std::function<void(Spoiler&)>& feed) {
    tellSeedAtDeath();
    const auto limit = qint64(setting("VELA_BAD_INPUT_SECONDS", 2)) * 1000;
    QElapsedTimer all;
    all.start();
    uint64_t seed = setting("VELA_BAD_INPUT_SEED", 1);
    do {
        QElapsedTimer one;
        one.start();
        seedAtHand = seed;
        Spoiler spoiler(seed);
        feed(spoiler);
        EXPECT_LT(one.elapsed(), 60'000) << "VELA_BAD_INPUT_SEED=" << seed;
        ++seed;
    } while (all.elapsed() < limit && !::testing::Test::HasFailure());
    if (::testing::Test::HasFailure()) std::fprintf(stderr, "VELA_BAD_INPUT_SEED=%llu\n", (unsigned long long)seed - 1);
    std::fprintf(stderr, "%llu inputs\n", (unsigned long long)(seed - setting("VELA_BAD_INPUT_SEED", 1)));
}

} // namespace vela::testing
