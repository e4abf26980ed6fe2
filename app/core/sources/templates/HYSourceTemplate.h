#pragma once

#include "platform/object/Property.h"

#include <QIcon>
#include <QUrl>

namespace vela {

class HYProtocolCompositionTemplate;
class HYSource;
class Show;
struct SourceTemplateRecord;

// An entry of the list from which the user makes sources. Main thread.
class HYSourceTemplate : public Object {
public:
    // What picking it does. Only the first makes a source by itself; the picker does the rest.
    enum class Role { Source, AddMedia, NewGroup, CategoryHeader };

    static Ref<HYSourceTemplate> withRecord(const SourceTemplateRecord& record, Role role = Role::Source);
    static Ref<HYSourceTemplate> withAnimationTemplate(const Ref<HYProtocolCompositionTemplate>& animation);
    HYSourceTemplate(Role role, QString templateClass) : role(role), templateClass(std::move(templateClass)) {}

    const Role role;
    const QString templateClass; // names it when it is dragged
    Property<QString> name{this, "name"}, helpText{this, "helpText"};
    Property<QString> typeIdentifier{this, "typeIdentifier"}; // of the kind or the composition that it makes
    Property<QString> categoryKey{this, "categoryKey"};
    Property<int> sortOrderWithinCategory{this, "sortOrderWithinCategory", 999999};
    Property<qint64> sortOrderForCategory{this, "sortOrderForCategory"};
    Property<bool> enabled{this, "enabled", true};

    QString searchWords() const; // all that it may be found by, besides its name
    QUrl helpURL() const;        // of a composition; may be empty
    QString helpTopic() const;   // of all else; may be empty
    QIcon icon() const;          // grey while it is disabled; may be null
    QVariantList apiParameterDescriptions() const;
    // Null unless it stands for a composition.
    const Ref<HYProtocolCompositionTemplate>& animationTemplate() const { return animation_; }

    // With the next number of its kind, and not yet in the repository. Null for the other roles, and when it fails.
    Ref<HYSource> instantiateNewSource(const Ref<Show>& show) const;

    QString pasteboardType() const;
    QVariant pasteboardPropertyList() const;

private:
    QIcon defaultIcon() const;

    // The template has either a record or an animation.
    std::shared_ptr<const SourceTemplateRecord> record_;
    Ref<HYProtocolCompositionTemplate> animation_;
};

inline const QString HYSourceTemplatePasteboardType = QStringLiteral("com.nemba.marbeck.source-template");
inline const QString HYSourceGroupTemplatePasteboardType = QStringLiteral("com.nemba.velaCast.sourceGroupTemplate");

} // namespace vela
