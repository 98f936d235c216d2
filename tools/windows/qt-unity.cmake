# Compiles the larger part of Qt in batches, which saves a third of the time. Core and Network, and
# the files listed here, do not compile that way.
function(compile_alone target folder)
  list(TRANSFORM ARGN PREPEND ${CMAKE_SOURCE_DIR}/src/${folder}/)
  set_source_files_properties(${ARGN} TARGET_DIRECTORY ${target} PROPERTIES SKIP_UNITY_BUILD_INCLUSION ON)
endfunction()
function(compile_in_batches)
  foreach(target Gui Widgets Test BundledHarfbuzz QWindowsIntegrationPlugin QTlsBackendOpenSSLPlugin)
    if(TARGET ${target})
      set_target_properties(${target} PROPERTIES UNITY_BUILD ON UNITY_BUILD_BATCH_SIZE 10)
    endif()
  endforeach()
  compile_alone(Gui gui util/qpkmhandler.cpp text/windows/qwindowsfontengine.cpp text/qtextmarkdownwriter.cpp
    kernel/qwindowsysteminterface.cpp)
  compile_alone(Widgets widgets compat/removed_api.cpp dialogs/qfiledialog.cpp dialogs/qfontdialog.cpp
    accessible/qaccessiblewidgets.cpp dialogs/qfilesystemmodel.cpp)
endfunction()
cmake_language(DEFER CALL compile_in_batches)
