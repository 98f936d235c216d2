# What is decided when the product is built. No secret has a default here.
set(VOSSIK_PROFILE development CACHE STRING "development or release")
set_property(CACHE VOSSIK_PROFILE PROPERTY STRINGS development release)
set(VOSSIK_VERSION 1.0.0 CACHE STRING "Version shown to users")
set(VOSSIK_BUILD_NUMBER 1 CACHE STRING "Build number")
