#pragma once

#include <QIcon>
#include <QImage>
#include <functional>
#include <vector>

namespace vela {

// The kinds of picture that a document carries of itself; their files have the kind in the name.
enum class QuickLookImageType { Thumbnail, Preview };

// The order in which the kinds are looked for.
inline const std::vector allTemplateCases{QuickLookImageType::Thumbnail, QuickLookImageType::Preview};
inline const std::vector allRecentCases{QuickLookImageType::Preview, QuickLookImageType::Thumbnail};

// Reads the pictures in the folder "QuickLook" of document packages.
class HYQuickLookManager {
public:
    // Null without one.
    static QImage readQuickLookFilesFrom(const QString& path, QuickLookImageType type);
};

// How one list shows its documents: by their own picture, else by an image of the application.
struct HYQuickLookViewModel {
    QString fallbackImageName;
    std::vector<QuickLookImageType> imagePriorities;

    // A list that is about to be shown doesn't wait for a slow disk: `late` gets what comes later, on the main queue.
    QIcon fetchQuickLookDocumentRepresentationImage(const QString& path,
                                                    const std::function<void(const QIcon&)>& late = {}) const;
    // Its two steps, of which any thread may take the first.
    QImage readImage(const QString& path) const;
    QIcon iconOf(const QImage& image) const;
};

} // namespace vela
