# What is decided when the product is built. The code reads it from "foundation/product_settings.h", which is
# made from app/foundation/product_settings.h.in. No secret has a default here.
set(VOSSIK_PROFILE development CACHE STRING "development or release")
set_property(CACHE VOSSIK_PROFILE PROPERTY STRINGS development release)
set(VOSSIK_VERSION 2.0.0 CACHE STRING "Version shown to users")
set(VOSSIK_BUILD_NUMBER 741 CACHE STRING "Build number")
# Every installation of the first releases sealed its values with this text, so it opens them and protects nothing.
set(VOSSIK_OLDEST_STORAGE_KEY Tolvenar_HiddenVaultKy_q7_1958 CACHE STRING "Opens values of the first releases")
set(VOSSIK_DEFAULT_AIRPORT_ID AIRPORT_000000000001 CACHE STRING "The airport of a client that knows no other")

string(REPEAT "[0-9A-F]" 12 digits)
if(NOT VOSSIK_DEFAULT_AIRPORT_ID MATCHES "^AIRPORT_${digits}$")
  message(FATAL_ERROR "VOSSIK_DEFAULT_AIRPORT_ID is AIRPORT_ and 12 hexadecimal digits in capitals, "
    "not \"${VOSSIK_DEFAULT_AIRPORT_ID}\".")
endif()

set(VOSSIK_CORE_SIGNER "" CACHE STRING "SHA-1 thumbprint of the certificate that signs the native core library")
string(REPEAT "[0-9A-F]" 40 digits)
if(VOSSIK_CORE_SIGNER STREQUAL "" AND VOSSIK_PROFILE STREQUAL "release")
  message(FATAL_ERROR "A release needs VOSSIK_CORE_SIGNER: without it the client loads any library as its core.")
elseif(VOSSIK_CORE_SIGNER AND NOT VOSSIK_CORE_SIGNER MATCHES "^${digits}$")
  message(FATAL_ERROR "VOSSIK_CORE_SIGNER is 40 hexadecimal digits in capitals, not \"${VOSSIK_CORE_SIGNER}\".")
endif()
