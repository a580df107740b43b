# The programs look for their messages and plug-ins beside themselves.
add_dependencies(zar_programs message_repository zarimage krvvisdk)

install(FILES ${folder}/programs/zaragent.service ${folder}/programs/zarjournal.service
              ${folder}/programs/zarmount.service ${folder}/programs/zarserver.service
        DESTINATION lib/systemd/system)
