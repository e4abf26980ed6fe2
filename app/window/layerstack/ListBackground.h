#pragma once

#include <QString>

class QAbstractScrollArea;
class QWidget;

namespace vela {

// Gives a list of the layer column its ground, and the note that its owner shows while it is empty.
QWidget* addListBackground(QAbstractScrollArea& list, const QString& note, const QString& helpTopic);

} // namespace vela
