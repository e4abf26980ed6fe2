#pragma once

#include "app/core/outputs/HYWriterOutputDestination.h"
#include "app/kinds/ndi/output/HYNDISenderSettings.h"
#include "libs/mediawriters/ndi/NMMONDIWriter.h"

namespace vela {

// Publishes a picture and a mix as an NDI source, named after the output. The source is on the network while the
// output is in an open show and allowed to send, and sends while it runs. One that ran when its show was saved starts
// when that is opened.
class HYNDIWriterOutputDestination : public HYWriterOutputDestination,
                                     public NMMONDIWriterDelegate,
                                     public HYNDISenderSettingsDelegate {
public:
    using HYWriterOutputDestination::HYWriterOutputDestination;

    Ref<HYNDISenderSettings> ndiSenderSettings() const;
    static QString senderNameForTitle(QString title);

    QString defaultTitle() const override { return QStringLiteral("NDI"); }
    QList<Reach> reaches() const override;

    void writerIsOnPreview(NMMONDIWriter&, bool, bool) override { readWriterStateSoon(); }
    void writerUpdatedConnections(NMMONDIWriter&, unsigned) override { readWriterStateSoon(); }
    void writerReceivedMetadata(NMMONDIWriter&, const QVariantMap&) override {}
    QString senderName() const override { return ndiWriter_ ? ndiWriter_->sourceName() : senderName_; }
    void failsafeSourceDidVanish(const QString& name, HYNDISenderSettings&) override;

protected:
    Result<Ref<HYOutputDispatcher>> dispatcherForRun() override;
    void endRun(const Error& reason, bool goesOn, const Done& ended) override;
    void runDidBegin() override;
    Ref<HYOutputDestinationSettings> makeSettings() override;
    void appear() override;
    void willLeaveShow() override;

private:
    void createNDIWriter();
    void rename();
    std::shared_ptr<const FormatDescription> scaledFormat();
    void readWriterStateSoon();
    void readWriterState();

    Ref<NMMONDIWriter> ndiWriter_;    // null until it is allowed
    QString wantedName_, senderName_; // that of the title, and with a number when another output has that
    std::vector<Token> tokens_;       // while it is in the show
};

} // namespace vela
