# The forms that a machine can have, as vm_forms.table lists them: . forms.sh, after libvirt.sh

forms_table=$(realpath "$(dirname "$0")")/vm_forms.table

# those with a * or "all"
forms() {
    if [ "${1:-}" = all ]; then sed -n 's/^\([a-z][^ *]*\).*/\1/p' "$forms_table"; else sed -n 's/^\([a-z][^ *]*\)[*].*/\1/p' "$forms_table"; fi
}
# read_form NAME: what it has in each place, as ${form[PLACE]}
read_form() {
    local place xml
    declare -gA form=()
    while read -r place xml; do form[$place]+=" ${xml//@/$machines/disks}"; done < <(
        awk -v name="$1" '/^[^ ]/ { on = $1 == name || $1 == name "*"; sub(/^[^ ]+/, "") } on && NF' "$forms_table")
    [ ${#form[@]} -gt 0 ] || { echo "There is no form $1"; exit 1; }
}
# described NAME DISKS: the description of a machine in the form that was read
described() {
    local type=${form[type=]:-"machine='q35'"} domain=${form[domain]:-} devices=${form[devices]:-}
    [[ $domain == *"<memory unit"* ]] || domain+="<memory unit='MiB'>64</memory>"
    [[ $domain == *"<vcpu"[\ \>]* ]] || domain+="<vcpu>1</vcpu>"
    [[ $devices == *"<video>"* ]] || devices+="<video><model type='none'/></video>"
    echo "<domain type='qemu'><name>$1</name>$domain
        <os${form[os=]:-}><type arch='x86_64' $type>hvm</type>${form[os]:-}</os>
        <features><acpi/>${form[features]:-}</features>
        <devices>$2$devices</devices></domain>"
}
# first_disk FILE: its disk "vda", which another bus calls otherwise
first_disk() {
    local bus=${form[bus=]:- virtio} name=sda
    case $bus in " virtio") name=vda ;; " ide") name=hda ;; esac
    echo "<disk type='file' device='disk'${form[disk=]:-}><driver name='qemu' type='qcow2'${form[driver=]:-}>${form[driver]:-}</driver>
        <source file='$1'/><target dev='$name' bus='${bus# }'/>${form[disk]:-}</disk>"
}
