// The binary format: a header, objects that name each other by number, a table of their places, and a trailer of 32
// bytes that tells where that table is.

#include "platform/data/Json.h"
#include "platform/data/PropertyListFormats.h"
#include "platform/data/Values.h"

#include <QHash>
#include <QtEndian>
#include <bit>
#include <cmath>
#include <vector>

namespace vela::propertylist {

namespace {

// The high half of the byte that begins an object; the low half counts.
enum Marker : unsigned {
    Simple = 0x0, // null, false, true
    Integer = 0x1,
    Real = 0x2,
    Date = 0x3,
    Data = 0x4,
    AsciiText = 0x5,
    WideText = 0x6,
    Uid = 0x8,
    Array = 0xA,
    Set = 0xC,
    Dictionary = 0xD
};
constexpr unsigned False = 0x8, True = 0x9;
constexpr qint64 trailerSize = 32, headerSize = 8;

QDateTime dateFromSeconds(double seconds) {
    const QDateTime date = dateSince2001(seconds);
    if (!date.isValid()) throw Fault{"The property list holds an impossible date."};
    return date;
}

class Reader {
public:
    explicit Reader(QByteArrayView data) : bytes_(reinterpret_cast<const uchar*>(data.data())), size_(data.size()) {
        if (size_ < headerSize + trailerSize) throw Fault{"The property list is cut off."};
        const uchar* trailer = bytes_ + size_ - trailerSize;
        offsetSize_ = trailer[6];
        referenceSize_ = trailer[7];
        const quint64 count = qFromBigEndian<quint64>(trailer + 8);
        root_ = qFromBigEndian<quint64>(trailer + 16);
        const quint64 table = qFromBigEndian<quint64>(trailer + 24);
        const bool isSound = offsetSize_ >= 1 && offsetSize_ <= 8 && referenceSize_ >= 1 && referenceSize_ <= 8 &&
                             table >= headerSize && table <= quint64(size_ - trailerSize) && root_ < count &&
                             count <= (quint64(size_ - trailerSize) - table) / offsetSize_ &&
                             count <= table - headerSize; // each object takes a byte at least
        if (!isSound) throw Fault{"The property list is damaged or cut off."};
        end_ = qint64(table);
        slots_.resize(count);
    }

    QVariant read() { return object(root_, 0); }

private:
    // An object that is read once and then shared by all that name it.
    struct Slot {
        QVariant value;
        quint64 weight = 0; // the number of values in it, counted as often as they are named; 0 until it is read
        int height = 0;     // the levels of lists and dictionaries below it
    };
    static constexpr quint64 beingRead = ~quint64(0);

    const QVariant& object(quint64 number, int depth) {
        if (number >= slots_.size()) throw Fault{"The property list names an object that it does not hold."};
        Slot& slot = slots_[number];
        if (slot.weight == beingRead) throw Fault{"The property list contains itself."};
        const quint64 before = weight_;
        if (depth + slot.height > maximumDepth) throw Fault{"The property list is nested too deeply."};
        if (slot.weight) {
            weight_ += slot.weight;
        } else {
            const int deepestAround = std::exchange(deepest_, depth);
            slot.weight = beingRead;
            ++weight_;
            slot.value = parse(qint64(sized(bytes_ + end_ + qint64(number) * offsetSize_, offsetSize_)), depth);
            slot.weight = weight_ - before;
            slot.height = std::exchange(deepest_, deepestAround) - depth;
        }
        deepest_ = std::max(deepest_, depth + slot.height);
        // Lists within lists that are named again and again would grow without end in the hands of those who walk them.
        if (weight_ > 16 * quint64(size_)) throw Fault{"The property list names its parts too often."};
        return slot.value;
    }

    // Where `count` bytes lie, when they do. Objects lie side by side and are read once, so a list that has us read the
    // same bytes again and again only wants to fill the memory.
    const uchar* at(qint64 offset, quint64 count) {
        if (offset < headerSize || offset > end_ || count > quint64(end_ - offset))
            throw Fault{"An object of the property list is cut off."};
        bytesRead_ += count;
        if (bytesRead_ > 4 * quint64(size_)) throw Fault{"The objects of the property list overlap."};
        return bytes_ + offset;
    }

    static quint64 sized(const uchar* bytes, unsigned size) {
        quint64 number = 0;
        for (unsigned i = 0; i < size; ++i) number = number << 8 | bytes[i];
        return number;
    }

    QVariant parse(qint64 offset, int depth) {
        const unsigned marker = *at(offset++, 1), low = marker & 0xF;
        switch (marker >> 4) {
        case Simple:
            if (low == False || low == True) return low == True;
            if (low == 0) return jsonNull();
            break;
        case Integer:
            return integer(offset, low);
        case Real:
            if (low == 2) return double(std::bit_cast<float>(quint32(sized(at(offset, 4), 4))));
            if (low == 3) return std::bit_cast<double>(sized(at(offset, 8), 8));
            break;
        case Date:
            if (low == 3) return dateFromSeconds(std::bit_cast<double>(sized(at(offset, 8), 8)));
            break;
        case Data: {
            const quint64 count = length(offset, low);
            return QByteArray(reinterpret_cast<const char*>(at(offset, count)), qsizetype(count));
        }
        case AsciiText: {
            const quint64 count = length(offset, low);
            return QString::fromUtf8(reinterpret_cast<const char*>(at(offset, count)), qsizetype(count));
        }
        case WideText:
            return wideText(offset, low);
        case Uid:
            return QVariant::fromValue(PropertyListUid{low < 8 ? sized(at(offset, low + 1), low + 1) : tooLarge()});
        case Array:
        case Set:
            return list(offset, low, depth);
        case Dictionary:
            return map(offset, low, depth);
        }
        throw Fault{"The property list holds an object of an unknown kind."};
    }

    [[noreturn]] static quint64 tooLarge() { throw Fault{"The property list holds a number that is too large."}; }

    QVariant integer(qint64 offset, unsigned power) {
        if (power > 4) tooLarge();
        const unsigned size = 1u << power;
        const uchar* bytes = at(offset, size);
        if (size < 8) return qlonglong(sized(bytes, size));
        if (size == 8) return qlonglong(sized(bytes, 8));
        const quint64 high = sized(bytes, 8), number = sized(bytes + 8, 8);
        if (high == 0) return integerVariant(number);
        if (high != ~quint64(0) || qint64(number) >= 0) tooLarge();
        return qlonglong(number);
    }

    // The count of the object's parts; moves on to the first of them.
    quint64 length(qint64& offset, unsigned low) {
        if (low != 0xF) return low;
        const unsigned marker = *at(offset++, 1);
        if (marker >> 4 != Integer || (marker & 0xF) > 3) throw Fault{"The property list holds a damaged length."};
        const unsigned size = 1u << (marker & 0xF);
        const quint64 count = sized(at(offset, size), size);
        offset += size;
        // So that no product of it overflows.
        if (count > quint64(size_)) throw Fault{"An object of the property list is cut off."};
        return count;
    }

    QVariant wideText(qint64 offset, unsigned low) {
        const quint64 count = length(offset, low);
        const uchar* bytes = at(offset, 2 * count);
        QString text(qsizetype(count), Qt::Uninitialized);
        qFromBigEndian<quint16>(bytes, qsizetype(count), text.data());
        return text;
    }

    QVariant list(qint64 offset, unsigned low, int depth) {
        const quint64 count = length(offset, low);
        const uchar* references = at(offset, count * referenceSize_);
        QVariantList result;
        result.reserve(qsizetype(count));
        for (quint64 i = 0; i < count; ++i)
            result.append(object(sized(references + i * referenceSize_, referenceSize_), depth + 1));
        return result;
    }

    QVariant map(qint64 offset, unsigned low, int depth) {
        const quint64 count = length(offset, low);
        const uchar* keys = at(offset, 2 * count * referenceSize_);
        const uchar* values = keys + count * referenceSize_;
        QVariantMap result;
        for (quint64 i = 0; i < count; ++i) {
            const QVariant& key = object(sized(keys + i * referenceSize_, referenceSize_), depth + 1);
            if (key.typeId() != QMetaType::QString) throw Fault{"A key of the property list is no text."};
            // Keys mostly come in order, and then the end is the right place.
            result.insert(result.cend(), contentOf<QString>(key),
                          object(sized(values + i * referenceSize_, referenceSize_), depth + 1));
        }
        return result;
    }

    const uchar* bytes_;
    qint64 size_, end_; // objects lie before the end
    unsigned offsetSize_, referenceSize_;
    quint64 root_, weight_ = 0, bytesRead_ = 0;
    int deepest_ = 0; // the greatest depth within the object that is being read
    std::vector<Slot> slots_;
};

// Numbers all objects first, so that it is known how wide the references must be, and then writes them. Equal texts,
// numbers, dates and data are written once.
class Writer {
public:
    explicit Writer(const QVariant& root) { add(root, 0); }

    QByteArray write() {
        referenceSize_ = bytesFor(objects_.size() - 1);
        std::vector<quint64> offsets;
        offsets.reserve(objects_.size());
        append("bplist00", headerSize);
        for (const Object& object : objects_) {
            offsets.push_back(quint64(size_));
            write(object);
            if (size_ > maximumSize) throw Fault{"The property list becomes too large."};
        }
        const quint64 table = quint64(size_);
        const unsigned offsetSize = bytesFor(table);
        for (quint64 offset : offsets) number(offset, offsetSize);
        number(0, 6);
        number(offsetSize, 1);
        number(referenceSize_, 1);
        number(objects_.size(), 8);
        number(0, 8);
        number(table, 8);
        output_.truncate(size_);
        return output_;
    }

private:
    // What an object is made of: its bits, the text or data it views, or its references from `first` on.
    struct Object {
        Marker marker;
        unsigned low = 0;
        union {
            quint64 bits;
            const void* start;
            size_t first;
        };
        qsizetype count = 0;
    };

    static unsigned bytesFor(quint64 number) {
        return number < 1 << 8 ? 1 : number < 1 << 16 ? 2 : number < quint64(1) << 32 ? 4 : 8;
    }

    quint32 add(const Object& object) {
        if (objects_.size() >= std::numeric_limits<quint32>::max()) throw Fault{"The property list becomes too large."};
        objects_.push_back(object);
        return quint32(objects_.size() - 1);
    }

    // `known` answers the number of the equal object that there is already.
    template <typename Key> quint32 addOnce(QHash<Key, quint32>& known, const Key& key, const Object& object) {
        quint32& number = known[key];
        if (!number) number = add(object) + 1;
        return number - 1;
    }

    quint32 addBits(Marker marker, unsigned low, quint64 bits) {
        return addOnce(numbers_, {marker << 4 | low, bits}, {.marker = marker, .low = low, .bits = bits});
    }
    quint32 addText(QStringView text) {
        char16_t all = 0;
        for (QChar c : text) all |= c.unicode();
        return addOnce(texts_, text, {all < 0x80 ? AsciiText : WideText, 0, {.start = text.data()}, text.size()});
    }

    quint32 add(const QVariant& value, int depth) {
        if (depth > maximumDepth) throw Fault{"The property list is nested too deeply."};
        switch (kindOf(value)) {
        case Kind::Null:
            return addBits(Simple, 0, 0);
        case Kind::Bool:
            return addBits(Simple, value.toBool() ? True : False, 0);
        case Kind::Integer:
            return addBits(Integer, 0, quint64(value.toLongLong()));
        case Kind::Unsigned: {
            const quint64 number = value.toULongLong();
            return addBits(Integer, number >> 63 ? 4 : 0, number);
        }
        case Kind::Real:
            return addBits(Real, 3, std::bit_cast<quint64>(value.toDouble()));
        case Kind::Date:
            return addBits(Date, 3, std::bit_cast<quint64>(secondsSince2001(contentOf<QDateTime>(value))));
        case Kind::Text:
            return addText(contentOf<QString>(value));
        case Kind::Data: {
            const QByteArrayView data = contentOf<QByteArray>(value);
            return addOnce(data_, data, {Data, 0, {.start = data.data()}, data.size()});
        }
        case Kind::Uid:
            return addBits(Uid, 0, contentOf<PropertyListUid>(value).value);
        case Kind::List:
            return addList(contentOf<QVariantList>(value), [&](auto& entry) { return add(entry, depth + 1); });
        case Kind::TextList:
            return addList(contentOf<QStringList>(value), [&](auto& entry) { return addText(entry); });
        case Kind::Map:
            return addMap(contentOf<QVariantMap>(value), depth);
        case Kind::None:
            break;
        }
        throw Fault{"Property lists can't hold a value of this kind."};
    }

    template <typename List, typename Add> quint32 addList(const List& list, Add addEntry) {
        size_t at = references_.size();
        const quint32 number = add(Object{Array, 0, {.first = at}, list.size()});
        references_.resize(at + size_t(list.size()));
        for (auto& entry : list) {
            const quint32 reference = addEntry(entry);
            references_[at++] = reference;
        }
        return number;
    }

    quint32 addMap(const QVariantMap& map, int depth) {
        size_t at = references_.size();
        const size_t count = size_t(map.size());
        const quint32 number = add(Object{Dictionary, 0, {.first = at}, map.size()});
        references_.resize(at + 2 * count);
        for (auto entry = map.begin(); entry != map.end(); ++entry, ++at) {
            const quint32 key = addText(entry.key()), value = add(entry.value(), depth + 1);
            references_[at] = key;
            references_[at + count] = value;
        }
        return number;
    }

    void write(const Object& object) {
        switch (object.marker) {
        case Simple:
            return number(object.low, 1);
        case Integer:
            return integer(object.bits, object.low == 4);
        case Real:
        case Date:
            number(object.marker << 4 | object.low, 1);
            return number(object.bits, 8);
        case Uid: {
            const unsigned size = bytesFor(object.bits);
            number(Uid << 4 | (size - 1), 1);
            return number(object.bits, size);
        }
        case Data:
            begin(object);
            return append(object.start, object.count);
        case AsciiText:
        case WideText:
            return text(object);
        case Array:
        case Dictionary:
            return container(object);
        case Set:
            break;
        }
        Q_UNREACHABLE();
    }

    void begin(const Object& object) {
        const bool isShort = object.count < 0xF;
        number(object.marker << 4 | (isShort ? unsigned(object.count) : 0xF), 1);
        if (!isShort) integer(quint64(object.count), false);
    }

    void integer(quint64 value, bool isBeyondSigned) {
        const unsigned size = isBeyondSigned ? 16 : bytesFor(value);
        number(Integer << 4 | unsigned(std::countr_zero(size)), 1);
        if (isBeyondSigned) number(0, 8);
        number(value, std::min(size, 8u));
    }

    void text(const Object& object) {
        begin(object);
        const auto* characters = static_cast<const char16_t*>(object.start);
        if (object.marker == WideText) {
            qToBigEndian<quint16>(characters, object.count, space(2 * object.count));
            return;
        }
        char* to = space(object.count);
        for (qsizetype i = 0; i < object.count; ++i) to[i] = char(characters[i]);
    }

    void container(const Object& object) {
        begin(object);
        const size_t count = size_t(object.marker == Dictionary ? 2 * object.count : object.count);
        for (size_t i = 0; i < count; ++i) number(references_[object.first + i], referenceSize_);
    }

    char* space(qint64 count) {
        if (size_ + count > output_.size()) output_.resize(std::max<qint64>(2 * output_.size(), size_ + count + 4096));
        size_ += count;
        return output_.data() + size_ - count;
    }
    void append(const void* bytes, qint64 count) {
        if (count) memcpy(space(count), bytes, size_t(count));
    }
    void number(quint64 value, unsigned size) {
        char* to = space(size);
        for (unsigned i = size; i-- > 0; value >>= 8) to[i] = char(value);
    }

    std::vector<Object> objects_;
    std::vector<quint32> references_;
    unsigned referenceSize_ = 1;
    // The numbers of the objects that were met, plus one.
    QHash<std::pair<unsigned, quint64>, quint32> numbers_;
    QHash<QStringView, quint32> texts_;
    QHash<QByteArrayView, quint32> data_;
    QByteArray output_;
    qint64 size_ = 0;
};

} // namespace

QVariant readBinary(QByteArrayView data) {
    return Reader(data).read();
}

QByteArray writeBinary(const QVariant& root) {
    return Writer(root).write();
}

} // namespace vela::propertylist
