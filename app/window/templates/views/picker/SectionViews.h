#pragma once

#include <QWidget>

namespace vela {

// The title of a category of templates.
class HYDocumentTemplateSectionHeaderView : public QWidget {
public:
    static constexpr int rowHeight = 34;
    explicit HYDocumentTemplateSectionHeaderView(const QString& title);
};

// Stands in the place of the user's templates while there are none.
class HYDocumentTemplateSectionFooterView : public QWidget {
public:
    static constexpr int rowHeight = 60;

protected:
    void paintEvent(QPaintEvent*) override;
};

} // namespace vela
