// What the thread sanitizer needs to know of the libraries that were built without it. Part of the entry of
// the test programs, so that it takes the place of the sanitizer's own; see the preset "threads".
#pragma once

#include <cstdarg>

// Qt starts programs by it, in a child that shares its memory, which the sanitizer's own version does not
// bear.
extern "C" int __clone(int (*function)(void*), void* stack, int flags, void* argument, ...);
extern "C" int clone(int (*function)(void*), void* stack, int flags, void* argument, ...) {
    va_list rest;
    va_start(rest, argument);
    void* const parentId = va_arg(rest, void*);
    void* const threadStorage = va_arg(rest, void*);
    void* const childId = va_arg(rest, void*);
    va_end(rest);
    return __clone(function, stack, flags, argument, parentId, threadStorage, childId);
}

// Their locks are invisible to it.
extern "C" const char* __tsan_default_suppressions() {
    return "called_from_lib:libQt6Core.so\n"
           "called_from_lib:libQt6Network.so\n"
           "called_from_lib:libQt6Gui.so\n"
           "called_from_lib:libQt6Widgets.so\n"
           "called_from_lib:libglib-2.0.so\n"
           "race:libQt6\n";
}
