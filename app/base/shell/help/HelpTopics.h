#pragma once

#include <iterator>

namespace vela {

// The pages of the online help, by topic. Base addresses stand as placeholders; the online defaults have them.
struct HelpTopic {
    const char *key, *address;
    // What tells of it in the guide that comes with the application; nothing of what the maker's web site alone has.
    const char* guide = "";
};
extern const HelpTopic helpTopics[];
extern const int helpTopicCount;

} // namespace vela
