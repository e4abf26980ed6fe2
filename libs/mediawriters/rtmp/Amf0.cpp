#include "libs/mediawriters/rtmp/Amf0.h"

#include <QtEndian>
#include <bit>
#include <optional>

namespace vela {

namespace {

enum Marker : uint8_t {
    Number = 0,
    Boolean = 1,
    String = 2,
    ObjectBegin = 3,
    Null = 5,
    Undefined = 6,
    EcmaArray = 8,
    ObjectEnd = 9,
    StrictArray = 10,
    Date = 11,
    LongString = 12,
};

template <typename T> void appendBig(QByteArray& to, T value) {
    value = qToBigEndian(value);
    to.append(reinterpret_cast<const char*>(&value), sizeof value);
}

void appendName(QByteArray& to, const QString& name) {
    const QByteArray bytes = name.toUtf8().left(0xffff);
    appendBig(to, quint16(bytes.size()));
    to.append(bytes);
}

void append(QByteArray& to, const QVariant& value);

void appendMembers(QByteArray& to, const QVariantMap& members) {
    for (const auto& [name, member] : members.asKeyValueRange()) {
        appendName(to, name);
        append(to, member);
    }
    to.append("\0\0\x09", 3);
}

void append(QByteArray& to, const QVariant& value) {
    if (!value.isValid()) {
        to.append(char(Null));
    } else if (value.typeId() == QMetaType::Bool) {
        to.append(char(Boolean)).append(char(value.toBool()));
    } else if (value.typeId() == QMetaType::QString) {
        const QByteArray text = value.toString().toUtf8();
        to.append(char(text.size() > 0xffff ? LongString : String));
        if (text.size() > 0xffff)
            appendBig(to, quint32(text.size()));
        else
            appendBig(to, quint16(text.size()));
        to.append(text);
    } else if (value.typeId() == QMetaType::QVariantMap) {
        to.append(char(ObjectBegin));
        appendMembers(to, value.toMap());
    } else {
        to.append(char(Number));
        appendBig(to, std::bit_cast<quint64>(value.toDouble()));
    }
}

class Reader {
public:
    explicit Reader(QByteArrayView bytes) : rest_(bytes) {}
    bool atEnd() const { return rest_.isEmpty(); }

    std::optional<QVariant> value(int depth = 0) {
        const auto marker = big<quint8>();
        if (!marker || depth > 16) return {};
        switch (*marker) {
        case Number:
            if (auto bits = big<quint64>()) return QVariant(std::bit_cast<double>(*bits));
            return {};
        case Boolean:
            if (auto byte = big<quint8>()) return QVariant(*byte != 0);
            return {};
        case String:
            return text(big<quint16>());
        case LongString:
            return text(big<quint32>());
        case Null:
        case Undefined:
            return QVariant();
        case EcmaArray:
            if (!big<quint32>()) return {};
            [[fallthrough]];
        case ObjectBegin:
            return members(depth);
        case StrictArray:
            return entries(depth);
        case Date: {
            const auto time = big<quint64>();
            if (!time || !big<quint16>()) return {};
            return QVariant(std::bit_cast<double>(*time));
        }
        default:
            return {};
        }
    }

private:
    template <typename T> std::optional<T> big() {
        if (rest_.size() < qsizetype(sizeof(T))) return {};
        const T value = qFromBigEndian<T>(rest_.data());
        rest_ = rest_.sliced(sizeof(T));
        return value;
    }

    template <typename T> std::optional<QVariant> text(std::optional<T> size) {
        if (!size || rest_.size() < qsizetype(*size)) return {};
        const QString result = QString::fromUtf8(rest_.first(qsizetype(*size)));
        rest_ = rest_.sliced(qsizetype(*size));
        return QVariant(result);
    }

    std::optional<QVariant> members(int depth) {
        QVariantMap result;
        for (;;) {
            const auto name = text(big<quint16>());
            if (!name || atEnd()) return {};
            if (name->toString().isEmpty() && uint8_t(rest_[0]) == ObjectEnd) break;
            auto member = value(depth + 1);
            if (!member) return {};
            result[name->toString()] = *member;
        }
        rest_ = rest_.sliced(1);
        return QVariant(result);
    }

    std::optional<QVariant> entries(int depth) {
        QVariantList result;
        const auto count = big<quint32>();
        if (!count) return {};
        for (quint32 i = 0; i < *count; ++i) {
            auto entry = value(depth + 1);
            if (!entry) return {};
            result.append(*entry);
        }
        return QVariant(result);
    }

    QByteArrayView rest_;
};

} // namespace

QByteArray amf0(const QVariantList& values) {
    QByteArray result;
    for (const QVariant& value : values) append(result, value);
    return result;
}

QByteArray amf0EcmaArray(const QVariantMap& values) {
    QByteArray result(1, char(EcmaArray));
    appendBig(result, quint32(values.size()));
    appendMembers(result, values);
    return result;
}

QVariantList readAmf0(QByteArrayView bytes) {
    QVariantList result;
    Reader reader(bytes);
    while (!reader.atEnd()) {
        auto value = reader.value();
        if (!value) break;
        result.append(*value);
    }
    return result;
}

} // namespace vela
