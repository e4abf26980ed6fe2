#pragma once

#include <QVariantMap>
#include <memory>
#include <vector>

namespace vela {

// A patch as the file describes it, checked and with names resolved. Shared by all instances.
struct PatchDescription {
    struct Connection {
        int sourceNode, destinationNode;
        QString sourcePort, destinationPort;
    };
    struct PublishedPort {
        int node;
        QString port, key;
    };

    QString className; // of a plug-in patch the plug-in's own
    QString name;
    QVariantMap settings;    // by plug-in key
    QVariantMap inputValues; // by port
    // Of a group:
    bool isMacro = false;
    std::vector<std::shared_ptr<const PatchDescription>> nodes; // null: not wanted
    std::vector<Connection> connections;                        // without circles
    std::vector<PublishedPort> publishedInputs, publishedOutputs;

    // What the patch reaches beyond its composition by itself, with all inside it: the files and addresses from which
    // it loads pictures, with "" for one that is known only while it runs, and whether it calls addresses.
    QStringList picturePlaces;
    bool callsAddresses = false;
    // Its inputs whose values may become such a place.
    QStringList picturePlaceInputs;

    // Reads a patch dictionary with all that is inside. Circles and broken references are logged and left out.
    static std::shared_ptr<const PatchDescription> read(const QVariantMap& patch, int depth = 0);
};
using PatchDescriptionRef = std::shared_ptr<const PatchDescription>;

} // namespace vela
