# The programs find it below "hbj", where another one may lie instead.
set(scanner ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/hbj/bin/hbjscan)
configure_file(${folder}/admin/hbjscan.sh ${scanner} COPYONLY)
install(PROGRAMS ${scanner} DESTINATION lib/zar/hbj/bin)
