#pragma once

#include <QByteArray>
#include <QList>

namespace vela {

// The header fields of a request or an answer, in order. Names are found whatever their case, and sent as written.
class HttpHeaders {
public:
    struct Field {
        QByteArray name, value;
        friend bool operator==(const Field&, const Field&) = default;
    };

    HttpHeaders() = default;
    HttpHeaders(std::initializer_list<Field> fields) : fields_(fields) {}

    // Replaces all fields of that name.
    void set(const QByteArray& name, const QByteArray& value);
    // Keeps the fields of that name that are there.
    void add(const QByteArray& name, const QByteArray& value) { fields_.append({name, value}); }
    void remove(const QByteArray& name);
    // Several fields of one name are joined by ", ". Null when there is none.
    QByteArray value(const QByteArray& name) const;
    bool contains(const QByteArray& name) const { return !value(name).isNull(); }

    auto begin() const { return fields_.cbegin(); }
    auto end() const { return fields_.cend(); }
    bool isEmpty() const { return fields_.isEmpty(); }

private:
    QList<Field> fields_;
};

} // namespace vela
