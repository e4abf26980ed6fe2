#include "app/core/sources/templates/HYSourceTemplate.h"

#include "app/base/uikit/controls/images/NumberedImages.h"
#include "app/core/rendering/templates/HYProtocolCompositionTemplate.h"
#include "app/core/show/Show.h"
#include "app/core/sources/SourceKind.h"
#include "app/core/sources/kinds/HYCompositionVideoSource.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "platform/threads/Log.h"
#include "platform/ui/Images.h"

#include <QGuiApplication>
#include <QPalette>

namespace vela {

Ref<HYSourceTemplate> HYSourceTemplate::withRecord(const SourceTemplateRecord& record, Role role) {
    auto made = make<HYSourceTemplate>(role, record.className);
    made->record_ = std::make_shared<SourceTemplateRecord>(record);
    made->name = record.name;
    made->helpText = record.helpText;
    made->typeIdentifier = record.kind ? record.kind->typeIdentifier : QString();
    made->categoryKey = record.categoryKey;
    made->sortOrderWithinCategory = record.order;
    made->enabled = !record.isEnabled || record.isEnabled();
    return made;
}

Ref<HYSourceTemplate> HYSourceTemplate::withAnimationTemplate(const Ref<HYProtocolCompositionTemplate>& animation) {
    auto made = make<HYSourceTemplate>(Role::Source, QStringLiteral("HYVideoCompositionSourceTemplate"));
    made->animation_ = animation;
    made->name = animation->name();
    made->helpText = animation->tagline();
    made->typeIdentifier = animation->compositionIdentifier();
    made->categoryKey = animation->categoryArray().value(0, animation->category());
    made->sortOrderWithinCategory = animation->sortOrderWithinCategory();
    return made;
}

QString HYSourceTemplate::searchWords() const {
    return helpText() + ' ' + (animation_ ? QString() : record_->otherWords);
}

QUrl HYSourceTemplate::helpURL() const {
    return animation_ ? animation_->helpURL() : QUrl();
}

QString HYSourceTemplate::helpTopic() const {
    return animation_ ? QString() : record_->helpTopic;
}

QIcon HYSourceTemplate::defaultIcon() const {
    if (!animation_) return numberedImage(std::nullopt, record_->iconType, HYImageTemplatePurpose);
    const QImage preview = animation_->previewImage();
    return preview.isNull() ? animation_->icon() : QIcon(QPixmap::fromImage(preview));
}

QIcon HYSourceTemplate::icon() const {
    if (enabled()) return defaultIcon();
    return imageTintedWithColor(defaultIcon(), QGuiApplication::palette().color(QPalette::Disabled, QPalette::Text));
}

QVariantList HYSourceTemplate::apiParameterDescriptions() const {
    if (animation_) return animation_->apiParameterDescriptions();
    return record_->kind ? record_->kind->apiParameterDescriptions() : QVariantList();
}

Ref<HYSource> HYSourceTemplate::instantiateNewSource(const Ref<Show>& show) const {
    if (animation_) {
        const auto source = HYCompositionVideoSource::withCompositionTemplate(show, animation_);
        if (!source)
            velaLog(LogSources, 1, "couldn't load animation composition file " + animation_->compositionURL().path());
        return source;
    }
    if (!record_->kind) return nullptr;
    return record_->instantiate(
        show, show->sourceRepository->nextSourceNumberForSourceWithKindOfClass(record_->kind->className));
}

QString HYSourceTemplate::pasteboardType() const {
    return role == Role::NewGroup ? HYSourceGroupTemplatePasteboardType : HYSourceTemplatePasteboardType;
}

QVariant HYSourceTemplate::pasteboardPropertyList() const {
    if (role == Role::NewGroup) return QString("");
    QVariantMap dictionary{{"sourceTemplateClass", templateClass}};
    if (animation_) dictionary.insert("compositionTemplateIdentifier", typeIdentifier());
    return dictionary;
}

} // namespace vela
