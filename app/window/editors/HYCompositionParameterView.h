#pragma once

#include "platform/object/Object.h"

#include <QMap>
#include <QVariantMap>
#include <QWidget>
#include <functional>
#include <vector>

namespace vela {

class HYParameterViewController;
class HYProtocolRenderer;
class HYVideoLayerSetting;
class ParameterGroupView;
class Show;

// A column of editors for the inputs of one composition, in groups that fold. It knows no composition in advance: all
// follows from the names, types and attributes of the ports. It is as high as its rows, so put it into a
// HYParameterScrollView. Main thread.
class HYCompositionParameterView : public QWidget {
    Q_OBJECT
public:
    explicit HYCompositionParameterView(QWidget* parent = nullptr);
    ~HYCompositionParameterView() override;

    // A new view that edits the variant. Its groups are folded as the variant remembers, and it tells the variant of
    // each change, so a view can be deleted at any time.
    static HYCompositionParameterView* forLayerSetting(const Ref<HYVideoLayerSetting>& setting);

    // Set before the renderer.
    Weak<Object> representedHYObject; // the variant, source or filter that is edited
    Weak<Show> televisionDocument;
    bool shouldRemoveShortCutRecorders = false;
    // Asked once for each input, with the attributes of its port. False leaves it out.
    std::function<bool(const QString& key, const QVariantMap& attributes)> shouldDisplayParameter;
    // The user has changed the colour of a font, which is the input with that key.
    std::function<void(const QString& key)> didChangeParameter;

    // Builds the rows. Null lets go of the renderer and leaves the rows, which then do nothing.
    void setCompositionRenderer(const Ref<HYProtocolRenderer>& renderer);
    const Ref<HYProtocolRenderer>& compositionRenderer() const { return renderer_; }
    bool hasParameters() const { return !editors_.isEmpty(); }
    // By input; the view of each is its row.
    const QMap<QString, Ref<HYParameterViewController>>& parameterViewControllers() const { return editors_; }
    // From the top down.
    const QList<ParameterGroupView*>& groups() const { return groups_; }

    // Brings up to date what no binding follows.
    void noteRendererParametersChanged(); // nobody calls it yet
    // Wells pause by themselves while they are not shown; this is for a view that is shown but covered.
    void pauseAllImageParameterViews(bool pauses); // nobody calls it yet

    // {group: {"collapsed": true}} for each group that is folded.
    QVariantMap dictionaryRepresentationOfUIStates() const;
    void restoreUIStateFromDictionaryRepresentation(const QVariantMap& states);

Q_SIGNALS:
    // The user has folded or unfolded a group.
    void uiStateDidChange();

private:
    void detach();
    void dropEditors();
    void buildRows();
    QList<std::pair<QString, QStringList>> inputsByGroup() const;
    void addGroup(const QString& name, const QStringList& keys);
    void groupWasToggled(const ParameterGroupView* group);
    void observeHideOutputs();

    Ref<HYProtocolRenderer> renderer_;
    QMap<QString, Ref<HYParameterViewController>> editors_;
    QList<ParameterGroupView*> groups_;
    std::vector<Token> hideOutputTokens_;
};

} // namespace vela
