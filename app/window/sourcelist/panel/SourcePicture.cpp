#include "app/window/sourcelist/panel/SourcePicture.h"

#include "app/base/shell/events/Troubles.h"
#include "app/base/uikit/controls/HYTheme.h"
#include "app/core/sources/HYSource.h"
#include "platform/ui/Images.h"
#include "platform/ui/ValueTransformer.h"

namespace vela {

namespace {
constexpr int radius = 3, tallyWidth = 2, symbolSide = 28;
}

SourcePicture::SourcePicture(QWidget* parent) : QWidget(parent) {
    setFixedSize(73, 41);
}

void SourcePicture::showSource(const HYSource& source) {
    const auto* tallyColors = ValueTransformer::named(QStringLiteral("HYTallyStateToColorTransformer"));
    image_ = source.sourceRepositoryIcon().isNull() ? source.layerSettingIcon() : source.sourceRepositoryIcon();
    tallyColor_ = tallyColors->transform(int(source.tallyState())).value<QColor>();
    QStringList troubles;
    for (const Trouble& trouble : source.troubles->shown()) troubles.append(trouble.text);
    hasTrouble_ = !troubles.isEmpty();
    setToolTip(troubles.join(u'\n'));
    update();
}

void SourcePicture::paintEvent(QPaintEvent*) {
    const HYTheme& theme = themeFor(this);
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    QPainterPath shape;
    shape.addRoundedRect(rect(), radius, radius);
    painter.fillPath(shape, theme.wellColor);

    if (!image_.isNull()) {
        const QSizeF room = image_.isMask() ? QSizeF(symbolSide, symbolSide) : size();
        QRectF place({}, imageSize(image_).scaled(room, Qt::KeepAspectRatio));
        place.moveCenter(QRectF(rect()).center());
        painter.setClipPath(shape);
        drawImage(painter, place, image_.isMask() ? imageTintedWithColor(image_, theme.foregroundColor) : image_);
        painter.setClipping(false);
    }
    if (hasTrouble_)
        drawImage(painter, {width() - 18.0, height() - 18.0, 14, 14},
                  imageNamed("Warning", {}, theme.liveStateLiveShutdownColor));
    if (!tallyColor_.isValid()) return;
    painter.setPen(QPen(tallyColor_, tallyWidth));
    painter.drawRoundedRect(rect().adjusted(1, 1, -1, -1), radius - 1, radius - 1);
}

} // namespace vela
