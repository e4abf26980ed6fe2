#pragma once

#include "app/core/show/Field.h"
#include "platform/object/ClassRegistry.h"

#include <typeindex>

namespace vela {

class HYFileReference;
class HYSource;
class Show;
struct SourceKind;

// One way for the user to make a source: an entry of the picker, or files of certain types, or both.
struct SourceTemplateRecord {
    QString className;   // names the template when it is dragged
    QString name;        // empty: not in the picker
    QString categoryKey; // such as "Local Source"
    int order = 999999;  // within the category
    QString iconType;    // for numberedImage
    QString helpText;
    QString otherWords; // by which people may look for it
    QString helpTopic;
    // Whether it can be used now; always without one.
    std::function<bool()> isEnabled;
    // Sets up a new source for this template, after `setupAsNewSource`: a kind with several tells them apart here.
    std::function<void(HYSource&)> prepare;

    // The types of files that it plays. Of the templates that take a file the one with the lowest order is asked first.
    std::function<QStringList()> fileTypes;
    int fileOrder = 100;
    // Null leaves the file to the next template.
    std::function<Ref<HYSource>(const Ref<Show>&, const Ref<HYFileReference>&)> makeWithFile;

    const SourceKind* kind = nullptr; // filled in when it is added

    // A new source, not yet in the repository.
    Ref<HYSource> instantiate(const Ref<Show>& show, quint64 sourceNumber) const;
};

// A class of sources. Kinds are added before the program starts, and stay.
struct SourceKind {
    QString className; // as it is stored
    QString typeIdentifier;
    const Fields* fields;
    // Appends the descriptions that the kind writes by hand.
    void (*addParameterDescriptions)(QVariantList&);

    // Of everything that remote control can read and write.
    QVariantList apiParameterDescriptions() const;

    // Null for an unknown one.
    static const SourceKind* named(const QString& className);
    // A class that was never added gets one without fields.
    static const SourceKind& of(const HYSource& source);
    // Under which the source is stored.
    static QString classNameOf(const HYSource& source);
    static QList<SourceTemplateRecord> allTemplates();
    static bool add(std::type_index type, SourceKind kind, std::initializer_list<SourceTemplateRecord> templates);
};

// Makes a source by its stored class name; `setIdentifier` and `setupWithProperties` follow.
using SourceClasses = ClassRegistry<HYSource, const Ref<Show>&>;

// In the kind's own file. It may have any number of templates.
//
//     static const bool added = addSourceKind<HYSRTSource>("HYSRTSource", "com.nemba.velaCast.sources.srtSource",
//         {.className = "HYSRTSourceTemplate", .name = "SRT", .categoryKey = "Remote Source", .order = 30});
template <class Kind>
bool addSourceKind(const QString& className, const QString& typeIdentifier,
                   std::initializer_list<SourceTemplateRecord> templates = {}) {
    return SourceClasses::shared().add<Kind>(className) &&
           SourceKind::add(typeid(Kind),
                           {className, typeIdentifier, &Kind::fields, &Kind::addSourceParameterDescriptions},
                           templates);
}
template <class Kind>
bool addSourceKind(const QString& className, const QString& typeIdentifier, const SourceTemplateRecord& record) {
    return addSourceKind<Kind>(className, typeIdentifier, std::initializer_list<SourceTemplateRecord>{record});
}

} // namespace vela
