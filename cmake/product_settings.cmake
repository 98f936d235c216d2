# What is decided when the product is built. The code reads it from "foundation/product_settings.h", which is
# made from app/foundation/product_settings.h.in. No secret has a default here.
set(VOSSIK_PROFILE development CACHE STRING "development or release")
set_property(CACHE VOSSIK_PROFILE PROPERTY STRINGS development release)
if(NOT VOSSIK_PROFILE MATCHES "^(development|release)$")
  message(FATAL_ERROR "VOSSIK_PROFILE is development or release, not \"${VOSSIK_PROFILE}\".")
endif()

if(VOSSIK_PROFILE STREQUAL "development")
  set(VOSSIK_DEVELOPMENT ON)
endif()

# A setting whose default serves development alone: a release brings a value of its own.
function(release_setting name default description)
  set(${name} "${default}" CACHE STRING "${description}")
  if("${${name}}" STREQUAL "" OR "${${name}}" STREQUAL "${default}")
    set(missing_settings "${missing_settings}\n  ${name}: ${description}" PARENT_SCOPE)
  endif()
endfunction()

set(VOSSIK_VERSION 2.0.0 CACHE STRING "Version shown to users")
set(VOSSIK_BUILD_NUMBER 741 CACHE STRING "Build number")
# Reports of crashes name the build by these.
release_setting(VOSSIK_BUILD_COMMIT 5c06893 "The commit that is built")
# Windows shows them with the program's file.
release_setting(VOSSIK_COMPANY "" "Who makes the client")
release_setting(VOSSIK_COPYRIGHT "" "Who holds its copyright, and since when")
set(VOSSIK_BUILD_CHANNEL direct CACHE STRING "How users get this build, for the service's policies")
set_property(CACHE VOSSIK_BUILD_CHANNEL PROPERTY STRINGS appstore testflight internal direct unknown)
release_setting(VOSSIK_CORE_HASH "" "SHA-256 of the native core library that is shipped, in small letters")
# Every installation of the first releases sealed its values with this text, so it opens them and protects nothing.
set(VOSSIK_OLDEST_STORAGE_KEY Tolvenar_HiddenVaultKy_q7_1958 CACHE STRING "Opens values of the first releases")
release_setting(VOSSIK_DEFAULT_AIRPORT_ID AIRPORT_0123456789AB "The airport of a client that knows no other")

string(LENGTH "${VOSSIK_DEFAULT_AIRPORT_ID}" size)
if(size GREATER 128 OR NOT VOSSIK_DEFAULT_AIRPORT_ID MATCHES "^[!-~]+$")
  message(FATAL_ERROR "VOSSIK_DEFAULT_AIRPORT_ID is an identifier of 1 to 128 bytes, "
    "not \"${VOSSIK_DEFAULT_AIRPORT_ID}\".")
endif()
# Where older releases keep the user's files too.
release_setting(VOSSIK_DATA_FOLDER vossik "The folder of the client's files below %APPDATA%, with / between its parts")

# Without it the client loads any library as its core.
release_setting(VOSSIK_CORE_SIGNER "" "SHA-1 thumbprint of the certificate that signs the native core library")
string(REPEAT "[0-9A-F]" 40 digits)
if(VOSSIK_CORE_SIGNER AND NOT VOSSIK_CORE_SIGNER MATCHES "^${digits}$")
  message(FATAL_ERROR "VOSSIK_CORE_SIGNER is 40 hexadecimal digits in capitals, not \"${VOSSIK_CORE_SIGNER}\".")
endif()

# How the client speaks with the service. The stand-in service shares these values.
set(VOSSIK_TRANSPORT_MODE v3-required CACHE STRING "The form of the service's API: v3-required or legacy")
set_property(CACHE VOSSIK_TRANSPORT_MODE PROPERTY STRINGS v3-required legacy)
set(VOSSIK_REFRESH_CREDENTIAL_PREFIX trc_ CACHE STRING "How each refresh credential begins")
# Each names the purpose of a signature, so that none counts for another one.
set(VOSSIK_KEY_REFRESH_DOMAIN tolvenar/client-key-refresh/v3 CACHE STRING "Domain of key refreshes")
set(VOSSIK_IMAGE_UPLOAD_DOMAIN tolvenar/client-cs-image-upload/v3 CACHE STRING "Domain of image uploads")
set(VOSSIK_IMAGE_DOWNLOAD_DOMAIN tolvenar/client-cs-image-download/v3 CACHE STRING "Domain of image downloads")

release_setting(VOSSIK_API_ORIGIN https://127.0.0.1:8443 "Where the client asks for its airport first")
release_setting(VOSSIK_FURTHER_API_ORIGINS
  https://localhost:8443,https://127.0.0.1:8453,https://localhost:8453 "Where it asks next, separated by commas")
release_setting(VOSSIK_DNS_OVER_HTTPS_ADDRESS 127.0.0.1 "IPv4 address of the resolver that is asked last")
release_setting(VOSSIK_ANNOUNCEMENT_PICTURE_HOSTS localhost
  "Domains, separated by commas, from which announcements may show pictures; each with all below it")
release_setting(VOSSIK_DOWNLOAD_HOST localhost "The only host from which the client opens downloads")
release_setting(VOSSIK_SPEED_TEST_ORIGINS https://127.0.0.1:8443,https://localhost:8443
  "Who serves large files for the speed test, separated by commas")
release_setting(VOSSIK_ADDRESS_SOURCE https://127.0.0.1:8443/ip "Who answers each caller with his own address")
# Names no way through the core. Its key, the 32 bytes 00 01 02 ... 1f, signs what the stand-in service issues.
release_setting(VOSSIK_API_TRANSPORT_DOCUMENT
  eyJkb2N1bWVudCI6eyJwYXlsb2FkIjoie1wic2NoZW1hXCI6XCJhcGktdHJhbnNwb3J0QDFcIixcInNjb3BlXCI6XCJBSVJQT1JUXzAxMjM0NTY3ODlBQlwiLFwicmV2aXNpb25cIjoxLFwiZXhwaXJlc19hdFwiOjQxMDI0NDQ4MDAsXCJlbmFibGVkXCI6ZmFsc2UsXCJvcmlnaW5zXCI6W10sXCJlbnRyaWVzXCI6W10sXCJwbGF0Zm9ybXNcIjpbXX0iLCJzaWduYXR1cmUiOiJqQ3QveWRVaCt5WjR0N1hvZWFvdllFWWR5L1NaZXJSaUErL0dYa2c1aVZJT3VwRzMzdlJDM05QZkg2NjNPYVJRYXFjZVgvY3Y3dCt3U1R5b3BQbWNBdz09In0sInB1YmxpY19rZXkiOiJBNkVIdi9QT0VMNGRjTjBZNTB2QW1XZmsxakNicFExZkhkeUdaQkpWTWJnPSJ9
  "The signed document that tells how API requests go through the core, with its public key")
set(VOSSIK_PINNED_CERTIFICATES "" CACHE STRING
  "The only certificates that the first API origin may show: \"sha256/\" and base64 each, separated by commas, or none")

if(missing_settings AND VOSSIK_PROFILE STREQUAL "release")
  message(FATAL_ERROR "A release needs values of its own for:${missing_settings}")
endif()
