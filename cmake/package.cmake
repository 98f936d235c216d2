# "cmake --build build/windows --target package" makes a zip that holds the Windows program and all it needs.
# Windows looks for libraries beside the program alone, so nothing may lie in the folder "data" but the
# application itself.
install(TARGETS vossik base engine RUNTIME DESTINATION .)
install(TARGETS app RUNTIME DESTINATION data)
install(DIRECTORY packaging/assets DESTINATION data/bundle)

foreach(library Qt6Core Qt6Gui Qt6Widgets Qt6Network libssl-3-x64 libcrypto-3-x64)
  install(FILES ${WINDOWS_LIBRARIES}/bin/${library}.dll DESTINATION .)
endforeach()
foreach(plugin platforms/qwindows styles/qwindowsvistastyle imageformats/qjpeg imageformats/qgif
    imageformats/qico tls/qopensslbackend)
  get_filename_component(folder ${plugin} DIRECTORY)
  install(FILES ${WINDOWS_LIBRARIES}/plugins/${plugin}.dll DESTINATION ${folder})
endforeach()
foreach(library libstdc++-6 libgcc_s_seh-1 libwinpthread-1)
  find_file(run_time_${library} ${library}.dll PATHS ${gcc_folder} /usr/${triple}/lib NO_DEFAULT_PATH REQUIRED
    NO_CMAKE_FIND_ROOT_PATH)
  install(FILES ${run_time_${library}} DESTINATION .)
endforeach()
# The system's run-time libraries come with ten times their size in debugging symbols.
install(CODE "file(GLOB_RECURSE binaries \$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/*.exe
    \$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/*.dll \$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/*.so)
  execute_process(COMMAND ${triple}-strip --strip-unneeded \${binaries} COMMAND_ERROR_IS_FATAL ANY)")

# Not stripped, so that its maker's signature still holds.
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
