#include "plugins/qc/maps/Coastlines.h"

#include <algorithm>
#include <cmath>
#include <mutex>
#include <netcdf.h>

namespace vela {

namespace {

std::vector<int> readArray(int file, const char* name) {
    int variable = 0, dimension = 0;
    size_t length = 0;
    if (nc_inq_varid(file, name, &variable) || nc_inq_vardimid(file, variable, &dimension) ||
        nc_inq_dimlen(file, dimension, &length))
        return {};
    std::vector<int> values(length);
    if (nc_get_var_int(file, variable, values.data())) return {};
    return values;
}

std::vector<uint16_t> readCoordinates(int file, const char* name) {
    const std::vector<int> values = readArray(file, name);
    return {values.begin(), values.end()}; // stored as signed, meant without a sign
}

// Where on the bin's edge a point lies: 0 is the south-west corner, then anticlockwise to 4.
double placeOnEdge(int side, const QPointF& point) {
    switch (side) {
    case 0:
        return point.x();
    case 1:
        return 1 + point.y();
    case 2:
        return 3 - point.x();
    default:
        return 4 - point.y();
    }
}

QPointF cornerAt(int place) {
    static constexpr QPointF corners[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
    return corners[place % 4];
}

} // namespace

const Coastlines* Coastlines::shores(bool fine) {
    if (fine) {
        static const auto lines = read("GSHHS_i");
        return lines.get();
    }
    static const auto lines = read("GSHHS_l");
    return lines.get();
}
const Coastlines* Coastlines::borders() {
    static const auto lines = read("border_i", 2); // of nations and states, not those at sea
    return lines.get();
}
const Coastlines* Coastlines::rivers() {
    static const auto lines = read("river_i");
    return lines.get();
}

std::unique_ptr<Coastlines> Coastlines::read(const char* name, int lastLevel) {
    static std::mutex oneAtATime; // the netCDF library bears no more
    std::lock_guard lock(oneAtATime);
    int file = 0;
    const std::string path = std::string("/usr/share/gmt-gshhg/binned_") + name + ".nc";
    if (nc_open(path.c_str(), NC_NOWRITE, &file)) return nullptr;
    auto result = std::make_unique<Coastlines>();
    const auto size = readArray(file, "Bin_size_in_minutes"),
               columns = readArray(file, "N_bins_in_360_longitude_range");
    result->firstSegment_ = readArray(file, "Id_of_first_segment_in_a_bin");
    result->segmentCount_ = readArray(file, "N_segments_in_a_bin");
    result->cornerLevels_ = readArray(file, "Embedded_node_levels_in_a_bin");
    const auto shapes = readArray(file, "Embedded_npts_levels_exit_entry_for_a_segment");
    const auto lengths = readArray(file, "N_points_for_a_segment");
    const auto levels = readArray(file, "Hierarchial_level_of_a_segment");
    const auto firsts = readArray(file, "Id_of_first_point_in_a_segment");
    result->x_ = readCoordinates(file, "Relative_longitude_from_SW_corner_of_bin");
    result->y_ = readCoordinates(file, "Relative_latitude_from_SW_corner_of_bin");
    nc_close(file);
    if (size.empty() || columns.empty() || firsts.empty() || result->x_.size() != result->y_.size()) return nullptr;
    result->binSize_ = size[0] / 60.0;
    result->columns_ = columns[0];
    for (size_t i = 0; i < firsts.size(); ++i) {
        Segment segment{firsts[i]};
        if (i < shapes.size()) {
            segment.count = shapes[i] >> 9;
            segment.entrySide = shapes[i] >> 3 & 7;
            segment.exitSide = shapes[i] & 7;
        } else if (i < lengths.size()) {
            segment.count = lengths[i];
        }
        if (i < levels.size() && levels[i] > lastLevel) segment.count = 0;
        if (segment.first < 0 || size_t(segment.first + segment.count) > result->x_.size()) return nullptr;
        result->segments_.push_back(segment);
    }
    return result;
}

void Coastlines::forEachBin(const Area& area, const std::function<void(int, const Bin&)>& visit) const {
    const int rows = int(firstSegment_.size()) / columns_;
    for (int row = 0; row < rows; ++row) {
        const double south = 90 - (row + 1) * binSize_;
        if (south > area.north || south + binSize_ < area.south) continue;
        const int first = int(std::floor(area.west / binSize_)), last = int(std::floor(area.east / binSize_));
        for (int column = first; column <= last; ++column) {
            const int wrapped = (column % columns_ + columns_) % columns_;
            visit(row * columns_ + wrapped, {column * binSize_, south});
        }
    }
}

QPolygonF Coastlines::shape(const Segment& segment) const {
    QPolygonF line;
    line.reserve(segment.count + 4);
    for (int i = segment.first; i < segment.first + segment.count; ++i)
        line << QPointF(x_[i] / 65535.0, y_[i] / 65535.0);
    return line;
}

// Each line is closed along the bin's edge so that the south-west corner stays outside. Crossing any of them then leads
// from land to water or back; whether that corner is land decides what is filled.
QPainterPath Coastlines::landIn(int index) const {
    QPainterPath path;
    if ((cornerLevels_[index] >> 9 & 7) % 2 == 1) path.addRect(0, 0, 1, 1);
    for (int i = firstSegment_[index]; i < firstSegment_[index] + segmentCount_[index]; ++i) {
        const Segment& segment = segments_[i];
        QPolygonF line = shape(segment);
        if (line.size() < 2) continue;
        if (segment.entrySide < 4 && segment.exitSide < 4) {
            const double from = placeOnEdge(segment.exitSide, line.last());
            const double to = placeOnEdge(segment.entrySide, line.first());
            if (from < to)
                for (int corner = int(std::ceil(from)); corner < to; ++corner) line << cornerAt(corner);
            else
                for (int corner = int(std::floor(from)); corner > to; --corner) line << cornerAt(corner);
        }
        path.addPolygon(line);
        path.closeSubpath();
    }
    return path;
}

// All bins together: edges that two of them share cancel out, so that no seam shows.
QPainterPath Coastlines::land(const Area& area, const Projection& projection) const {
    QPainterPath path;
    path.setFillRule(Qt::OddEvenFill);
    if (cornerLevels_.empty()) return path;
    forEachBin(area, [&](int index, const Bin& bin) {
        QPainterPath land = landIn(index);
        for (int i = 0; i < land.elementCount(); ++i) {
            const QPainterPath::Element element = land.elementAt(i);
            const QPointF point = projection({bin.south + element.y * binSize_, bin.west + element.x * binSize_});
            land.setElementPositionAt(i, point.x(), point.y());
        }
        path.addPath(land);
    });
    return path;
}

QPainterPath Coastlines::lines(const Area& area, const Projection& projection) const {
    QPainterPath path;
    forEachBin(area, [&](int index, const Bin& bin) {
        for (int i = firstSegment_[index]; i < firstSegment_[index] + segmentCount_[index]; ++i) {
            QPolygonF line = shape(segments_[i]);
            for (QPointF& point : line)
                point = projection({bin.south + point.y() * binSize_, bin.west + point.x() * binSize_});
            path.addPolygon(line);
        }
    });
    return path;
}

} // namespace vela
