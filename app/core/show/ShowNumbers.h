#pragma once

#include "app/core/show/ShowAttachment.h"
#include "platform/object/Property.h"

#include <QStringList>

namespace vela {

class OutsideName;

// The numbers by which scripts, phones and its own layers know a show: its present one, and those that it had before it
// was saved as another, was made of a template, or was opened beside its twin. They are stored with it. Of several open
// shows that know a number one answers to it.
class ShowNumbers : public ShowAttachment {
public:
    explicit ShowNumbers(const Ref<Show>& show);
    ~ShowNumbers() override;

    // The show is about to be among the open ones, and draws another number if one of them answers to its own.
    void begin();
    // The open show that answers to the number; null for none. Main thread.
    static Ref<Show> showFor(const QString& number);
    // The name of the open show that is reached by a number of this one; empty when all lead here.
    Property<QString> takenBy{this, "takenBy"};
    void take();

    // The same address, or that of this very show if it has or had the number in it: what its own layers call. From any
    // thread.
    QString ownAddress(const QString& address) const;

    void read(const QVariantMap& document) override;
    void write(QVariantMap& document, bool isTemplate) const override;
    void takeOver(ShowAttachment& before) override;
    void cleanup() override;

private:
    QStringList former() const;
    void want(const QString& number);
    void follow();

    mutable std::mutex mutex_;
    QStringList former_; // the latest first
    // The main thread's.
    std::vector<std::unique_ptr<OutsideName>> names_;
    Token token_;
};

} // namespace vela
