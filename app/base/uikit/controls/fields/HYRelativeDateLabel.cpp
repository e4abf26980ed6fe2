#include "app/base/uikit/controls/fields/HYRelativeDateLabel.h"

#include "platform/data/Values.h"
#include "platform/ui/Binding.h"
#include "platform/ui/ValueTransformer.h"

#include <QTimer>

namespace vela {

namespace {

struct Refresher {
    QList<HYRelativeDateLabel*> labels;
    QTimer timer;
    Refresher() {
        timer.setInterval(10000);
        QObject::connect(&timer, &QTimer::timeout, &timer, [this] {
            for (auto* label : labels) label->refresh();
        });
    }
};

Refresher& refresher() {
    static auto* refresher = new Refresher; // the last label may go at exit
    return *refresher;
}

const bool isBindable = [] {
    addBindableAspect(HYRelativeDateLabel::staticMetaObject, "value",
                      {[](QWidget* label, const QVariant& value) {
                           static_cast<HYRelativeDateLabel*>(label)->setDateValue(value.toDateTime());
                       },
                       {},
                       {}});
    return true;
}();

} // namespace

HYRelativeDateLabel::HYRelativeDateLabel(QWidget* parent) : QLabel(parent) {
    refresher().labels.append(this);
    if (!refresher().timer.isActive()) refresher().timer.start();
}

HYRelativeDateLabel::~HYRelativeDateLabel() {
    refresher().labels.removeOne(this);
    if (refresher().labels.isEmpty()) refresher().timer.stop();
}

void HYRelativeDateLabel::setDateValue(const QDateTime& date) {
    date_ = date;
    refresh();
}

void HYRelativeDateLabel::refresh() {
    const auto* transformer = ValueTransformer::named(QStringLiteral("HYCommentsDateValueTransformer"));
    if (!transformer) return;
    const auto text = stringValue(transformer->transform(date_.isValid() ? QVariant(date_) : QVariant()));
    if (text && *text != this->text()) setText(*text);
}

} // namespace vela
