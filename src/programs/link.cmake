# The programs look for their messages beside themselves.
add_dependencies(zar_programs message_repository)

install(FILES ${folder}/programs/zarjournal.service DESTINATION lib/systemd/system)
