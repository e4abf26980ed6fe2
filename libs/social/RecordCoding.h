#pragma once

#include "libs/social/SocialReading.h"
#include "platform/data/Values.h"

// Records as dictionaries and back, from one list of their fields:
//
//     constexpr auto fields = [](auto& coder, auto& record) { coder("id", record.id); coder.optional("url",
//     record.url); };
//
// Dates are seconds since 2001, addresses texts. A record inside another has `dictionary` and `fromDictionary`.

namespace vela {

struct RecordEncoder {
    template <typename T> void operator()(const char* key, const T& field) { dictionary.insert(key, written(field)); }
    void optional(const char* key, const QString& field) {
        if (!field.isNull()) dictionary.insert(key, field);
    }
    void optional(const char* key, const QUrl& field) {
        if (!field.isEmpty()) dictionary.insert(key, field.toString(QUrl::FullyEncoded));
    }

    template <typename T> static QVariant written(const QList<T>& records) {
        QVariantList list;
        for (const T& record : records) list.append(written(record));
        return list;
    }
    template <typename T> static QVariant written(const T& field) {
        if constexpr (std::same_as<T, QDateTime>)
            return secondsSince2001(field);
        else if constexpr (requires { field.dictionary(); })
            return field.dictionary();
        else
            return field;
    }

    QVariantMap dictionary;
};

struct RecordDecoder {
    template <typename T> void operator()(const char* key, T& field) {
        if (!read(dictionary.value(key), field)) isWhole = false;
    }
    template <typename T> void optional(const char* key, T& field) {
        if (dictionary.contains(key)) (*this)(key, field);
    }

    template <typename T> static bool take(const std::optional<T>& value, T& field) {
        if (value) field = *value;
        return value.has_value();
    }
    static bool read(const QVariant& value, QString& field) { return take(stringValue(value), field); }
    static bool read(const QVariant& value, qint64& field) { return take(integerValue(value), field); }
    static bool read(const QVariant& value, bool& field) { return take(boolValue(value), field); }
    static bool read(const QVariant& value, QUrl& field) { return !(field = urlOf(value)).isEmpty(); }
    static bool read(const QVariant& value, QDateTime& field) {
        const auto seconds = doubleValue(value);
        return seconds && (field = dateSince2001(*seconds)).isValid();
    }
    template <typename T> static bool read(const QVariant& value, T& record) {
        return take(T::fromDictionary(value), record);
    }
    template <typename T> static bool read(const QVariant& value, QList<T>& records) {
        const auto list = listValue(value);
        return list &&
               std::ranges::all_of(*list, [&](const QVariant& entry) { return read(entry, records.emplace_back()); });
    }

    QVariantMap dictionary;
    bool isWhole = true;
};

template <typename Record, typename Fields> QVariantMap encodeRecord(const Record& record, Fields fields) {
    RecordEncoder encoder;
    fields(encoder, record);
    return encoder.dictionary;
}

// None when a field is of another kind, or missing and not optional.
template <typename Record, typename Fields>
std::optional<Record> decodeRecord(const QVariant& dictionary, Fields fields) {
    RecordDecoder decoder{dictionary.toMap()};
    Record record;
    fields(decoder, record);
    return decoder.isWhole ? std::optional(record) : std::nullopt;
}

} // namespace vela
