#pragma once

#include "platform/ui/WindowController.h"

namespace vela {

class HYStreamingService;

// The sheet on which the user lets the maker know where the streams of one service can be watched.
class HYStreamSubmissionViewController : public ViewController {
public:
    explicit HYStreamSubmissionViewController(const Ref<HYStreamingService>& service);
    // On the window of that view, while this controller lives. Once.
    void present(QWidget* parent);

    Property<bool> readTermAndConditions{this, "readTermAndConditions"};

protected:
    QWidget* loadView() override;

private:
    void dismiss();

    const Ref<HYStreamingService> service_;
    Ref<WindowController> sheet_;
};

// Whether the maker's service is set up, without which nothing can be shared.
bool isStreamSharingSetUp();
// Whether it is, and the user has not asked to be spared the reminder of that option.
bool wantsStreamSharingReminder();
void showStreamSharingReminder(std::function<void()> showLearnMore);

} // namespace vela
