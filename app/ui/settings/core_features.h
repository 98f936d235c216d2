// What the settings need to know of the loaded core.
#pragma once

namespace vossik {

struct CoreFeatures {
    bool chainsNodes = false;   // one behind the other
    bool chainsSafely = false;  // nothing is sent when one of them fails
    bool refusesUdp = false;    // instead of sending it past the proxy
    bool switchesNodes = false; // below the connections that are open
};

} // namespace vossik
