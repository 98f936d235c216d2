// The run-time libraries of mingw clean up after a thread in the order in which these two were first asked
// for: the memory of its thread_local variables, and their destructors. Used naturally the memory comes
// first, and the destructors, such as those of Qt's regular expressions, then run on what is no longer
// theirs. So a destructor is asked for before there is any variable.
#include <cxxabi.h>

namespace {

[[gnu::constructor(101)]] void putDestructorsFirst() {
    abi::__cxa_thread_atexit([](void*) {}, nullptr, nullptr);
}

} // namespace
