# "cmake --build build/windows --target package" makes a zip that holds the Windows program and all it needs.
# Windows looks for libraries beside the program alone, so nothing may lie in the folder "data" but the
# application itself.
install(TARGETS vossik base engine RUNTIME DESTINATION .)
install(TARGETS app RUNTIME DESTINATION data)
install(DIRECTORY packaging/assets DESTINATION data/bundle)

foreach(library Qt6Core Qt6Gui Qt6Widgets Qt6Network libssl-3-x64 libcrypto-3-x64)
  install(FILES ${WINDOWS_LIBRARIES}/bin/${library}.dll DESTINATION .)
endforeach()
foreach(plugin platforms/qwindows imageformats/qjpeg imageformats/qgif imageformats/qico tls/qopensslbackend)
  get_filename_component(folder ${plugin} DIRECTORY)
  install(FILES ${WINDOWS_LIBRARIES}/plugins/${plugin}.dll DESTINATION ${folder})
endforeach()
# Qt would look for them in a folder beside that of the program first.
file(WRITE ${CMAKE_BINARY_DIR}/qt.conf "[Paths]\nPrefix = .\nPlugins = .\n")
install(FILES ${CMAKE_BINARY_DIR}/qt.conf DESTINATION .)
foreach(library libstdc++-6 libgcc_s_seh-1 libwinpthread-1)
  find_file(run_time_${library} ${library}.dll PATHS ${gcc_folder} /usr/${triple}/lib NO_DEFAULT_PATH REQUIRED
    NO_CMAKE_FIND_ROOT_PATH)
  install(FILES ${run_time_${library}} DESTINATION .)
endforeach()
# The system's run-time libraries come with ten times their size in debugging symbols.
install(CODE "file(GLOB_RECURSE binaries \$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/*.exe
    \$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/*.dll \$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/*.so)
  execute_process(COMMAND ${triple}-strip --strip-unneeded \${binaries} COMMAND_ERROR_IS_FATAL ANY)")

# The terms of all that is not ours, each with the texts that it refers to. The system has them with the packages
# of the same sources.
foreach(licensed Qt=qt6-base-dev OpenSSL=libssl-dev yaml-cpp=libyaml-cpp-dev wslay=libwslay-dev
    QR-Code-generator=libqrcodegencpp-dev nlohmann-json=nlohmann-json3-dev GCC=gcc-mingw-w64-x86-64-posix-runtime
    mingw-w64=mingw-w64-x86-64-dev)
  string(REGEX MATCH "(.*)=(.*)" licensed ${licensed})
  set(terms ${CMAKE_BINARY_DIR}/licenses/${CMAKE_MATCH_1}.txt)
  file(READ /usr/share/doc/${CMAKE_MATCH_2}/copyright text)
  file(WRITE ${terms} "${text}")
  string(REGEX MATCHALL "common-licenses/[A-Za-z0-9.-]*[A-Za-z0-9]" references "${text}")
  list(REMOVE_DUPLICATES references)
  foreach(reference ${references})
    file(READ /usr/share/${reference} text)
    file(APPEND ${terms} "\n\n---------- /usr/share/${reference} ----------\n\n${text}")
  endforeach()
endforeach()
install(DIRECTORY ${CMAKE_BINARY_DIR}/licenses DESTINATION .)
install(FILES app/ui/common/icons/LICENSE DESTINATION licenses RENAME Lucide.txt)

# Not stripped, so that the signatures of their makers still hold.
set(VOSSIK_TUN_INSTALLER "" CACHE FILEPATH "Installer of the TUN driver that the zip brings along, or none")
if(VOSSIK_TUN_INSTALLER)
  install(PROGRAMS ${VOSSIK_TUN_INSTALLER} DESTINATION . RENAME wintun_installer.exe)
endif()
set(VOSSIK_CORE_FOLDER "" CACHE PATH "Folder of the native core that the zip brings along, or none")
if(VOSSIK_CORE_FOLDER)
  file(SHA256 ${VOSSIK_CORE_FOLDER}/vlkcore.dll core_hash)
  if(NOT core_hash STREQUAL VOSSIK_CORE_HASH)
    message(FATAL_ERROR
      "VOSSIK_CORE_HASH is \"${VOSSIK_CORE_HASH}\", but the core in VOSSIK_CORE_FOLDER has ${core_hash}.")
  endif()
  install(DIRECTORY ${VOSSIK_CORE_FOLDER}/ DESTINATION data/vlk-rt)
endif()

set(CPACK_GENERATOR ZIP)
set(CPACK_PACKAGE_FILE_NAME vossik-${VOSSIK_VERSION}-windows-x64)
set(CPACK_PACKAGE_DIRECTORY ${CMAKE_BINARY_DIR}/package)
include(CPack)
