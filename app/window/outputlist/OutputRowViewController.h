#pragma once

#include "platform/ui/ViewController.h"

namespace vela {

class Button;
class Card;
class HYDoubleClickableTextField;
class HYOutputDestination;
class HYPerformanceMeter;
class Label;
class OutputStartButton;

// One output in the list: a card with its head, its troubles and its details, and the room around it.
class OutputRowViewController : public ViewController {
public:
    explicit OutputRowViewController(const Ref<HYOutputDestination>& output);

    void setSelected(bool isSelected);
    void beginRenaming();
    int heightForWidth(int width);
    // Called when it would like another height than it has.
    std::function<void()> onNeedsOtherHeight;

protected:
    QWidget* loadView() override;
    void viewDidLoad() override;

private:
    class Frame;
    QWidget* makeHead();
    void follow(const QString& keyPath, void (OutputRowViewController::*update)());
    void updateTexts();
    void updateState();
    void updateDetails();
    void startOrStop();
    void commitTitle();

    const Ref<HYOutputDestination> output_;
    Ref<ViewController> details_;
    Card* card_ = nullptr;
    HYDoubleClickableTextField* title_ = nullptr;
    Label* summary_ = nullptr;
    HYPerformanceMeter* meter_ = nullptr;
    Button* disclosure_ = nullptr;
    OutputStartButton* startButton_ = nullptr;
    std::vector<Token> tokens_;
};

} // namespace vela
