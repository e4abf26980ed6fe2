#pragma once

#include "libs/accounts/testproviders/AccountsTest.h"
#include "libs/social/NMSocialClient.h"
#include "platform/data/Json.h"
#include "platform/threads/MainThread.h"
#include "platform/threads/ValueStream.h"

namespace vela {

inline void PrintTo(const Error& error, std::ostream* out) {
    *out << error.domain().toStdString() << ' ' << error.code();
}

class SocialTest : public testing::AccountsTest {
protected:
    using JSONError = NMSocialNetworkingJSONError;
    static constexpr int patience = 120000; // milliseconds; some tests fetch a thousand pages

    template <typename T> struct Outcome {
        std::optional<T> value;
        Error error;
        bool wasOnMain = false;
        std::atomic<int> calls = 0;
    };

    // Hands `start` a completion and waits for it. Fails unless it is called exactly once.
    template <typename T, typename Start> std::shared_ptr<Outcome<T>> outcomeOf(Start start) {
        const auto outcome = std::make_shared<Outcome<T>>();
        start([outcome](const std::optional<T>& value, const Error& error) {
            outcome->value = value;
            outcome->error = error;
            outcome->wasOnMain = isMainThread();
            ++outcome->calls;
        });
        EXPECT_TRUE(testing::spinUntil([&] { return outcome->calls > 0; }, patience));
        settle();
        EXPECT_EQ(outcome->calls, 1);
        return outcome;
    }

    template <typename T> std::shared_ptr<Outcome<T>> outcomeOf(const ValueStream<T>& stream) {
        Token subscription;
        return outcomeOf<T>([&](auto done) {
            const auto last = std::make_shared<std::optional<T>>();
            subscription = stream.subscribe([last](const T& value) { *last = value; },
                                            [=](const Error& error) { done(*last, error); });
        });
    }

    static QVariant json(const QByteArray& text) { return *readJson(text); }
    QString token(NMWebServiceProvider provider) { return server(provider).issueTokens().access; }
};

// What a delegate was told, from any thread.
template <typename T> class Heard {
public:
    void add(const T& value) {
        std::lock_guard lock(mutex_);
        values_.append(value);
    }
    QList<T> all() const {
        std::lock_guard lock(mutex_);
        return values_;
    }
    [[nodiscard]] bool reaches(int count) const {
        return testing::spinUntil([&] { return all().size() >= count; }, 30000);
    }

private:
    mutable std::mutex mutex_;
    QList<T> values_;
};

} // namespace vela
