#pragma once

#include "platform/ui/ViewController.h"

#include <QPointF>
#include <optional>

namespace vela {

// Where the presented view comes from, and leaves to.
enum class AnimationDirection { topDown, bottomUp, leftToRight, rightToLeft };

struct HYiOSSchemePresentationAnimatorSettings {
    double animationShowDuration = 0.7, animationHideDuration = 0.7; // seconds
    QPointF frameInsetValue; // x: room at the left and right; y: how far above the lower edge the view comes to rest
    AnimationDirection animationDirection = AnimationDirection::bottomUp;
    std::optional<double> cornerRadius; // none: square corners
};

// Slides the view of one controller into that of another, and out again. The view keeps its height.
class HYiOSSchemePresentationAnimator {
public:
    HYiOSSchemePresentationAnimatorSettings animationSettings;

    void animatePresentation(ViewController& presented, ViewController& from) const;
    // The view leaves its parent at the end.
    void animateDismissal(ViewController& presented, ViewController& from) const;

private:
    QRect frame(const QWidget* view, const QWidget* within, bool isOutside) const;
};

} // namespace vela
