#pragma once

#include "platform/object/Property.h"
#include "platform/threads/Queue.h"

#include <map>
#include <vector>

namespace vela {

// Values that arrive over time and then perhaps end, with or without an error. A stream is a recipe: nothing happens
// until somebody subscribes, and each subscription does the work anew. An answer that comes once is a stream of one.
//
//     token_ = loadTargets(account).map(&menuItems).on(Queue::main()).subscribe([this](const Items& items) { ... });
//
// Calls come on whichever thread the source makes them; `on` brings them to one queue, in order.
template <typename T> class ValueStream {
public:
    using Value = T;
    using Next = std::function<void(const T& value)>;
    using End = std::function<void(const Error& error)>; // the error is empty when all has been said

    // Whom a source talks to. Copies name the same one. Calls after the end, or after he has left, do nothing.
    class Subscriber {
    public:
        Subscriber(Next next, End end) : state_(std::make_shared<State>()) {
            state_->calls = std::make_shared<Calls>(std::move(next), std::move(end));
        }
        void next(const T& value) const {
            if (auto calls = state_->find(); calls && calls->first) calls->first(value);
        }
        void end(const Error& error = {}) const {
            auto [calls, kept] = state_->take();
            if (calls && calls->second) calls->second(error);
        }
        // Holds what the source needs until the end.
        void keep(Token token) const {
            std::lock_guard lock(state_->mutex);
            if (state_->calls) state_->kept.push_back(std::move(token));
        }
        void leave() const { state_->take(); }

    private:
        using Calls = std::pair<Next, End>;
        struct State {
            std::shared_ptr<Calls> find() {
                std::lock_guard lock(mutex);
                return calls;
            }
            auto take() {
                std::lock_guard lock(mutex);
                return std::pair(std::exchange(calls, {}), std::exchange(kept, {}));
            }
            std::mutex mutex;
            std::shared_ptr<Calls> calls; // none after the end
            std::vector<Token> kept;
        };
        std::shared_ptr<State> state_;
    };

    explicit ValueStream(std::function<void(const Subscriber& subscriber)> source) : source_(std::move(source)) {}

    static ValueStream just(const T& value) {
        return ValueStream([value](const Subscriber& to) {
            to.next(value);
            to.end();
        });
    }
    static ValueStream fail(const Error& error) {
        return ValueStream([error](const Subscriber& to) { to.end(error); });
    }
    // A stream of one value, which comes after the delay, on the queue.
    static ValueStream later(const T& value, Seconds delay, const Queue& queue) {
        return ValueStream([=](const Subscriber& to) {
            auto timer = std::make_shared<Timer>(Timer::once(queue, delay, [to, value] {
                to.next(value);
                to.end();
            }));
            to.keep(Token([timer] { timer->cancel(); }));
        });
    }

    // The subscription ends with the token.
    [[nodiscard]] Token subscribe(Next next, End end = {}) const {
        Subscriber subscriber(std::move(next), std::move(end));
        source_(subscriber);
        return Token([subscriber] { subscriber.leave(); });
    }

    template <typename F> auto map(F change) const {
        using Result = ValueStream<std::decay_t<std::invoke_result_t<F, const T&>>>;
        return Result([source = *this, change](const typename Result::Subscriber& to) {
            source.feed(to, [to, change](const T& value) { to.next(change(value)); });
        });
    }
    ValueStream filter(std::function<bool(const T&)> admits) const {
        return ValueStream([source = *this, admits](const Subscriber& to) {
            source.feed(to, [to, admits](const T& value) {
                if (admits(value)) to.next(value);
            });
        });
    }
    ValueStream skip(int count) const {
        return ValueStream([source = *this, count](const Subscriber& to) {
            source.feed(to, [to, left = count](const T& value) mutable {
                if (left > 0)
                    left--;
                else
                    to.next(value);
            });
        });
    }
    ValueStream startWith(const T& first) const {
        return ValueStream([source = *this, first](const Subscriber& to) {
            to.next(first);
            source.feed(to, [to](const T& value) { to.next(value); });
        });
    }
    // Passes only what nothing follows for that long.
    ValueStream debounce(Seconds quiet, const Queue& queue) const {
        return latest([=](const T& value) { return later(value, quiet, queue); });
    }
    ValueStream on(const Queue& queue) const {
        return ValueStream([source = *this, queue](const Subscriber& to) {
            to.keep(source.subscribe([to, queue](const T& value) { queue.async([to, value] { to.next(value); }); },
                                     [to, queue](const Error& error) { queue.async([to, error] { to.end(error); }); }));
        });
    }

    // Goes on with the stream that the function makes of an error.
    ValueStream catchError(std::function<ValueStream(const Error&)> replace) const {
        return ValueStream([source = *this, replace](const Subscriber& to) {
            auto pass = [to](const T& value) { to.next(value); };
            to.keep(source.subscribe(pass, [to, pass, replace](const Error& error) {
                if (error)
                    replace(error).feed(to, pass);
                else
                    to.end();
            }));
        });
    }
    // Subscribes anew after each error for which the function answers true.
    ValueStream retryIf(std::function<bool(const Error&)> wanted) const {
        return catchError([source = *this, wanted](const Error& error) {
            return wanted(error) ? source.retryIf(wanted) : fail(error);
        });
    }

    // All values of the streams that the function makes of this one's values.
    template <typename F> auto flatMap(F make) const { return spread(std::move(make), false); }
    // All values of the stream made of the latest value: a new one ends the stream made of the one before.
    template <typename F> auto latest(F make) const { return spread(std::move(make), true); }

private:
    template <typename U> friend class ValueStream;

    // Subscribes on behalf of a subscriber of another stream, which ends with this one.
    template <typename S> void feed(const S& to, Next next) const {
        to.keep(subscribe(std::move(next), [to](const Error& error) { to.end(error); }));
    }

    // The subscriptions to the streams that `spread` has made.
    struct Parts {
        // Room for another one; earlier ones end when they are not wanted any more.
        int open(bool onlyLatest) {
            std::map<int, Token> over;
            std::lock_guard lock(mutex);
            if (onlyLatest) over.swap(tokens);
            tokens[++last];
            return last;
        }
        void fill(int part, Token token) {
            std::lock_guard lock(mutex);
            if (auto found = tokens.find(part); found != tokens.end()) found->second = std::move(token);
        }
        // True when that was the last thing to wait for. Part 0 is the source itself.
        bool close(int part) {
            Token over;
            std::lock_guard lock(mutex);
            if (part == 0)
                sourceHasEnded = true;
            else if (auto found = tokens.find(part); found != tokens.end()) {
                over = std::move(found->second);
                tokens.erase(found);
            }
            return sourceHasEnded && tokens.empty();
        }
        void clear() {
            std::map<int, Token> over;
            std::lock_guard lock(mutex);
            over.swap(tokens);
        }

        std::mutex mutex;
        std::map<int, Token> tokens;
        int last = 0;
        bool sourceHasEnded = false;
    };

    template <typename F> auto spread(F make, bool onlyLatest) const {
        using Result = std::invoke_result_t<F, const T&>;
        return Result([source = *this, make, onlyLatest](const typename Result::Subscriber& to) {
            auto parts = std::make_shared<Parts>();
            auto end = [to, parts](int part) {
                return [to, parts, part](const Error& error) {
                    if (parts->close(part) || error) to.end(error);
                };
            };
            to.keep(Token([parts] { parts->clear(); }));
            to.keep(source.subscribe(
                [=](const T& value) {
                    const int part = parts->open(onlyLatest);
                    parts->fill(part, make(value).subscribe([to](const auto& each) { to.next(each); }, end(part)));
                },
                end(0)));
        });
    }

    std::function<void(const Subscriber&)> source_;
};

// The values of both, until both have ended.
template <typename T> ValueStream<T> merge(const ValueStream<T>& a, const ValueStream<T>& b) {
    return ValueStream<ValueStream<T>>([a, b](const auto& to) {
               to.next(a);
               to.next(b);
               to.end();
           })
        .flatMap([](const ValueStream<T>& each) { return each; });
}

// A value that can be set, and that every subscriber gets at once and then whenever it is set. Never ends.
template <typename T> class Subject : public Object {
public:
    explicit Subject(const T& first) : value(this, "value", first) {}

    ValueStream<T> stream() {
        return ValueStream<T>([self = refOf(this)](const auto& to) {
            // A stream has one value at a time, and its last is the one that stays, whoever writes meanwhile.
            const auto turn = std::make_shared<std::recursive_mutex>();
            to.keep(self->observe(self.get(), QStringLiteral("value"), New | Initial,
                                  [to, turn, subject = self.get()](const Change&) {
                                      std::lock_guard lock(*turn);
                                      to.next(subject->value());
                                  }));
        });
    }

    Property<T> value;
};

} // namespace vela
