#pragma once

#include <QByteArray>
#include <QtEndian>
#include <functional>
#include <vector>

namespace vela {

// The building blocks of movie files: a length, four letters, and contents that may be boxes again.
struct MovieBox {
    QByteArray type;
    QByteArray content;
};

template <typename T> T numberAt(const QByteArray& bytes, qsizetype at) {
    return at >= 0 && at + qsizetype(sizeof(T)) <= bytes.size() ? qFromBigEndian<T>(bytes.constData() + at) : T();
}

template <typename T> void appendNumber(QByteArray& bytes, T number) {
    const T big = qToBigEndian(number);
    bytes.append(reinterpret_cast<const char*>(&big), sizeof big);
}

template <typename T> void putNumber(QByteArray& bytes, qsizetype at, T number) {
    if (at >= 0 && at + qsizetype(sizeof(T)) <= bytes.size()) qToBigEndian(number, bytes.data() + at);
}

inline QByteArray boxBytes(const QByteArray& type, const QByteArray& content) {
    QByteArray bytes;
    appendNumber(bytes, quint32(content.size() + 8));
    return bytes + type + content;
}

// The boxes that lie one behind the other, up to the first that does not fit.
inline std::vector<MovieBox> boxesIn(const QByteArray& bytes) {
    std::vector<MovieBox> boxes;
    for (qsizetype at = 0; at + 8 <= bytes.size();) {
        const qsizetype size = numberAt<quint32>(bytes, at);
        if (size < 8 || at + size > bytes.size()) break;
        boxes.push_back({bytes.mid(at + 4, 4), bytes.mid(at + 8, size - 8)});
        at += size;
    }
    return boxes;
}

// Replaces each box by what `change` answers; an empty answer leaves one out.
inline QByteArray changedBoxes(const QByteArray& bytes, const std::function<QByteArray(const MovieBox&)>& change) {
    QByteArray result;
    for (const MovieBox& box : boxesIn(bytes)) result += change(box);
    return result;
}

} // namespace vela
