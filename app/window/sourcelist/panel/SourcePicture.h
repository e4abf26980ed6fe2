#pragma once

#include <QIcon>
#include <QWidget>

namespace vela {

class HYSource;

// The small picture of a source, in the frame of its tally and with a sign while it is in trouble.
class SourcePicture : public QWidget {
public:
    explicit SourcePicture(QWidget* parent = nullptr);
    // As the source is now.
    void showSource(const HYSource& source);

protected:
    void paintEvent(QPaintEvent*) override;

private:
    QIcon image_;
    QColor tallyColor_; // invalid while nobody uses the source
    bool hasTrouble_ = false;
};

} // namespace vela
