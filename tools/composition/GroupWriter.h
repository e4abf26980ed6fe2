#pragma once

#include "AuthoredSources.h"
#include "platform/composition/Patch.h"

namespace vela {

// One group of patches on its way from JSON to a property list. First all names are declared, then everything is
// connected, then written. A formula finds the patches and inputs of its own group and of those around it; what leads
// from group to group is published on the way. Throws SourceError.
class GroupWriter {
public:
    // `file` is the JSON at hand; other files are looked up beside it.
    GroupWriter(AuthoredSources& sources, QString file, GroupWriter* outside = nullptr, QString name = {});
    ~GroupWriter();

    // The members "inputs" and "nodes". The group must stay.
    void declare(const AuthoredJson& group);
    // All values of the patches, and the member "outputs".
    void connect();
    // "nodes", "connections" and the published ports.
    QVariantMap state() const;
    // The value that the JSON stands for; {"file": "logo.png"} gives the bytes of a file beside it.
    QVariant constant(const AuthoredJson& json) const;
    // What the inputs are unless somebody sets them.
    QVariantMap inputDefaults() const;

private:
    struct Node;
    // Where a value comes from. `path` is as much of the name in the formula as leads there.
    struct Source {
        QString node, port, path;
        PortType type;
    };
    struct PublishedPort {
        QString node, port, key;
        PortType type;
    };

    void declareNode(const QString& name, const AuthoredJson& json);
    void useMacro(Node& node, const AuthoredMacro& macro);
    Node& addNode(const QString& name, const QString& className, int line);
    Node& addSplitter(const QString& name, const QVariantMap& port, int line);
    void publishInput(const QString& key);
    Node* node(const QString& name) const;
    const Port* publishedInput(const QString& key) const;

    void connectNode(Node& node);
    void setValue(Node& node, const QString& key, const AuthoredJson& value);
    void setFormula(Node& node, const QString& key, const AuthoredJson& value);
    void setConstant(Node& node, const QString& key, const QVariant& value, int line);
    void link(const Source& source, const QString& node, const QString& port);
    void refuseCircles() const;
    void addOutput(const QString& key, const AuthoredJson& value);

    std::optional<Source> find(const QString& path);
    std::optional<Source> findOutput(Node& node, const QString& path);
    const PublishedPort* declaredOutput(const QString& key);
    bool hasOneOutput() const;
    Source bringInside(const Source& source);
    void publish(const Source& source, const QString& key);

    AuthoredSources& sources_;
    const QString file_;
    GroupWriter* const outside_;
    const QString name_;
    int depth_ = 0; // of macros
    const AuthoredJson* source_ = nullptr;
    QStringList begunOutputs_; // of "outputs"
    std::vector<std::unique_ptr<Node>> nodes_;
    QVariantMap connections_;
    std::vector<PublishedPort> publishedInputs_, publishedOutputs_;
};

} // namespace vela
