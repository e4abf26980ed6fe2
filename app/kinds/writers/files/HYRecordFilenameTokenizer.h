#pragma once

#include "platform/object/Object.h"

#include <QDateTime>

namespace vela {

// What the tokens of a file name stand for. Asked on any thread.
class HYRecordFilenameTokenizerDelegate {
public:
    virtual ~HYRecordFilenameTokenizerDelegate() = default;
    virtual QString fileName() const = 0;  // of the show's document
    virtual QString extension() const = 0; // without the dot
    virtual QString title() const = 0;
    virtual QString audioMixName() const = 0;    // empty for the program's
    virtual QString videoSourceName() const = 0; // likewise
};

// Makes the name of a file from a pattern such as "%show %year-%month-%day.%extension".
class HYRecordFilenameTokenizer {
public:
    // The delegate outlives it.
    explicit HYRecordFilenameTokenizer(const HYRecordFilenameTokenizerDelegate& delegate) : delegate_(delegate) {}

    // A name that every volume takes. An empty pattern is the default one.
    QString detokenizeFilename(const QString& pattern, const QDateTime& moment = QDateTime::currentDateTime()) const;
    // Whether the name is the same at any time.
    bool isFixed(const QString& pattern) const;

    static QString defaultFilename();
    static QString defaultFilenameForImages();
    // The tokens that are offered, without their percent sign.
    static QStringList tokens();

private:
    const HYRecordFilenameTokenizerDelegate& delegate_;
};

} // namespace vela
