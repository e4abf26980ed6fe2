#pragma once

#include "libs/accounts/web/OAuth2.h"
#include "libs/social/Gathering.h"
#include "libs/social/PageLimit.h"
#include "libs/social/SocialReading.h"
#include "platform/threads/ValueStream.h"

// What all reads of the Graph API share. Each is a stream of one value, which comes on the `answerQueue`; leaving it
// cancels its requests.

namespace vela {

// None when the answer is JSON, but no object.
using GraphObject = std::optional<QVariantMap>;

// Whether the text can be no more than the id of one object: a typed one must not make another request of ours.
bool isGraphID(const QString& id);
// On the host of the Graph API, after its version. `path` is sent as it stands.
QUrl graphUrl(const QString& path, const QueryItems& query);

// A GET that waits 10 seconds. A status outside 200 to 299 is an error: of NMFacebookAPIErrorDomain when the body is a
// Graph error and the status below 500, else a `statusCodeError`. No error holds the query.
ValueStream<GraphObject> graphRequest(const QUrl& url);

// The one value of each, in their order; they run side by side. The first error ends all.
template <typename T> ValueStream<QList<T>> allOf(const QList<ValueStream<T>>& streams) {
    return ValueStream<QList<T>>([streams](const typename ValueStream<QList<T>>::Subscriber& to) {
        const Gathering<T> values(streams.size(), [to](const QList<T>& all) {
            to.next(all);
            to.end();
        });
        for (qsizetype place = 0; place < streams.size(); ++place)
            to.keep(streams[place].subscribe([values, place](const T& value) { values.settle(place, value); },
                                             [to](const Error& error) {
                                                 if (error) to.end(error);
                                             }));
    });
}

// Reads an element of a list; none leaves it out.
template <typename T> using GraphElementReader = std::function<std::optional<ValueStream<T>>(const QVariantMap&)>;

// The elements of a list ({"data", "paging"}) and of the pages that follow it. Any error fails the whole.
template <typename T>
ValueStream<QList<T>> collectGraphList(const QVariant& list, const GraphElementReader<T>& read, PageLimit limit = {}) {
    using All = ValueStream<QList<T>>;
    const auto data = objectsOf(memberAt(list, {"data"}));
    if (!data) return All::just({});
    QList<ValueStream<T>> elements;
    for (const QVariantMap& each : *data)
        if (auto element = read(each)) elements.append(std::move(*element));
    const QUrl next(textAt(list, {"paging", "next"}));
    if (!next.isValid() || !limit.admits(next.toString())) return allOf(elements);
    return allOf(elements).flatMap([=](const QList<T>& collected) {
        return graphRequest(next)
            .flatMap(
                [=](const GraphObject& page) { return collectGraphList<T>(page.value_or(QVariantMap()), read, limit); })
            .map([collected](const QList<T>& rest) { return collected + rest; });
    });
}

} // namespace vela
