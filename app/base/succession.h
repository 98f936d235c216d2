// Lets a program that starts itself anew end in its own time: its successor waits while one of these exists,
// and it goes with the process at the latest. Windows only.
#pragma once

namespace vossik {

class Succession {
public:
    Succession();
    ~Succession();
    Succession(const Succession&) = delete;
    Succession& operator=(const Succession&) = delete;

    // Also when the other one belongs to another user of this desktop.
    static bool isUnderWay();

private:
    void* const m_sign;
};

} // namespace vossik
