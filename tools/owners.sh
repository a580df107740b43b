# Who runs what lies in a folder runs it with rights of his own, and root's where he has them.
# Sourced by the scripts at the top of the project.

# Root, who runs this, and whose folder it is: who goes there to run it has chosen him. A number without a name is nobody here.
is_own() { [[ " 0 $(id -u) ${SUDO_UID:-} $whose " = *" $1 "* ]] || ! getent passwd "$1" >/dev/null; }

is_own_group() {  # GROUP: nobody else is in it
    local user
    for user in $(getent group "$1" | cut -d: -f4 | tr , ' ') $(getent passwd | awk -F: -v group="$1" '$4 == group { print $1 }'); do
        is_own "$(id -u "$user" 2>/dev/null)" || return
    done
}

# others_change PATH FIND'S ARGUMENTS...: somebody else may change what is found
others_change() {
    local user group mode kind
    [ -z "$(find "$@" ! -type l -perm -20 -exec ls -ld {} + | grep '^[^ ]*+')" ] || return 0  # lists name whom they like
    while read -r user group mode kind; do
        is_own "$user" || return 0
        [ "$kind" != l ] || continue
        (((8#$mode & 2) == 0)) || return 0
        (((8#$mode & 16) == 0)) || is_own_group "$group" || return 0
    done < <(find "$@" -printf '%U %G %m %y\n' | sort -u)
    return 1
}

# nobody_else_changes FOLDER: nor puts another one in its place. Else this script ends.
nobody_else_changes() {
    local folder=$1 what="what lies in $1" whose
    whose=$(stat -c %u "$1")
    [ -z "${CI:-}" ] || return 0
    if ! others_change "$folder"; then
        until [ "$folder" = / ]; do
            folder=$(dirname "$folder")
            what=$folder
            others_change "$folder" -maxdepth 0 ! -perm -1000 && break
            is_own "$(stat -c %u "$folder")" || break
            what=
        done
    fi
    [ -n "$what" ] || return 0
    echo "Others may change $what, and it would run with your rights. They can't change a copy in a folder of your own:"
    echo "    cp -r '$1' ~/ && ~/'$(basename "$1")/$(basename "$0")'"
    exit 1
}
