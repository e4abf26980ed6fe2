#include "platform/vendors/xkeys/XkeysProduct.h"

namespace vela {

namespace {

// A strip of keys, which counts as rows of four. Its lights are wired in groups of six.
XkeysProduct stick(int keys, const QString& name = {}) {
    XkeysProduct product{.columns = 4, .keyBytes = 4, .hasBlueLEDsOnly = true, .correctDeviceName = name};
    for (int key = 0; key < keys; ++key) product.LEDmapping[key / 4 + key % 4 * product.rows] = key / 6 * 8 + key % 6;
    return product;
}

QHash<int, XkeysProduct> makeProducts() {
    QHash<int, XkeysProduct> products;
    const auto add = [&](const XkeysProduct& product, std::initializer_list<int> identifiers) {
        for (const int identifier : identifiers) products.insert(identifier, product);
    };
    add({4, 8, 4},
        {1027, 1028, 1029, 1062, 1063, 1064, 1065, 1066, 1067, 1249, 1335, 1336, 1337, 1338, 1339, 1340, 1341});
    add({16, 8, 16}, {1030, 1031, 1032, 1227, 1228, 1229, 1230, 1237, 1239, 1255, 1269, 1275, 1276, 1277, 1278, 1283,
                      1290, 1300, 1302});
    add({16, 8, 4}, {1235});
    add({16, 8, 16, false}, {1343, 1344, 1345, 1346, 1347, 1348, 1349}); // their lights take other commands
    add({10, 8, 10}, {1089, 1090, 1091, 1114, 1115, 1116, 1117, 1118, 1119, 1121, 1122,
                      1123, 1250, 1254, 1325, 1326, 1327, 1328, 1329, 1330, 1331});
    add(stick(16), {1049, 1050, 1051, 1251});
    add(stick(4, "XK-4 HID"), {1127, 1128, 1129, 1253});
    add(stick(8, "XK-8 HID"), {1130, 1131, 1132, 1252});
    add({3, 1, 1, false}, {1080, 1081, 1082, 1221, 1222, 1223, 1224, 1256});
    add({12, 1, 2, false}, {1192, 1193, 1194, 1195});
    add({.columns = 4, .rows = 4, .keyBytes = 2, .hasLEDs = false, .isHD15Device = true}, {1244, 1245, 1246, 1247});
    add({16, 2, 4}, {1279, 1280, 1281, 1282});
    add({4, 4, 4}, {1316, 1317, 1318, 1319, 1320, 1321, 1322});
    return products;
}

} // namespace

const QHash<int, XkeysProduct>& productIDToDimensionsMap() {
    static const auto& products = *new QHash<int, XkeysProduct>(makeProducts());
    return products;
}

} // namespace vela
