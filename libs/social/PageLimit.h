#pragma once

#include <QSet>
#include <QString>

namespace vela {

// Ends a chain of pages that a server would let go on for ever. One for each chain.
class PageLimit {
public:
    static constexpr int mostPages = 1000;

    // Whether to fetch the page that `next` names: not when it is empty or was named before, nor beyond the most.
    bool admits(const QString& next) {
        if (next.isEmpty() || next == u"null" || named_.contains(next) || named_.size() + 1 >= mostPages) return false;
        named_.insert(next);
        return true;
    }

private:
    QSet<QString> named_;
};

} // namespace vela
