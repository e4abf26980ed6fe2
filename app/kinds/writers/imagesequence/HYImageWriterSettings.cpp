#include "app/kinds/writers/imagesequence/HYImageWriterSettings.h"

#include "app/core/show/UnlimitedFields.h"
#include "platform/data/Files.h"

#include <QStandardPaths>

namespace vela {

Fields HYImageWriterSettings::describedFields() {
    return locationAndFilename("Folder path where the image files will be written. Supports tilde expansion.",
                               "Filename (without extension) for the image files. Supports filename tokens such as "
                               "date and show title.") +
           Fields{{.key = "recordMode",
                   .apiKey = "mode",
                   .name = "Record Mode",
                   .description = "How frames are captured: 0 = single shot (one image on trigger), 1 = interval "
                                  "(capture every N seconds).",
                   .min = 0,
                   .max = 1,
                   .isUndoable = false},
                  {.key = "recordInterval",
                   .apiKey = "interval",
                   .name = "Record Interval",
                   .description = "Seconds between captures when running in interval mode.",
                   .min = 0.1,
                   .unit = "s",
                   .isUndoable = false},
                  {.key = "recordFormat",
                   .apiKey = "format",
                   .name = "Format",
                   .description = "Image file format: 0 = JPEG, 1 = PNG.",
                   .min = 0,
                   .max = 1,
                   .isUndoable = false},
                  {.key = "recordFormatQuality",
                   .apiKey = "quality",
                   .name = "Format Quality",
                   .description = "JPEG compression quality (0..100). Ignored when format is PNG.",
                   .min = 0,
                   .max = 100,
                   .isUndoable = false}};
}

// The limits are advice: stored shows and remote control may go beyond them.
const Fields& HYImageWriterSettings::fields() const {
    static const Fields own = withoutLimits(describedFields());
    return own;
}

void HYImageWriterSettings::addOutputDestinationSettingsParameterDescriptions(QVariantList& descriptions) const {
    descriptions += describedFields().parameterDescriptions(this);
}

QString HYImageWriterSettings::defaultRecordLocation() const {
    return pathWithTilde(QStandardPaths::writableLocation(QStandardPaths::PicturesLocation));
}

QString HYImageWriterSettings::summary() const {
    return summaryWith(hasVideo() ? QStringList{fullVideoSourceName()} : QStringList());
}

} // namespace vela
