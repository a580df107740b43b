# The forms that a machine can have, as vm_forms.table lists them: . forms.sh, after libvirt.sh

forms_table=$(realpath "$(dirname "$0")")/vm_forms.table

# those with a * or "all"
forms() {
    if [ "${1:-}" = all ]; then sed -n 's/^\([a-z][^ *]*\).*/\1/p' "$forms_table"; else sed -n 's/^\([a-z][^ *]*\)[*].*/\1/p' "$forms_table"; fi
}
# read_form NAME: what it has in each place, as ${form[PLACE]}
read_form() {
    declare -gA form=()
    add_form "$1"
}
add_form() {
    local place xml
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
# form_files FOLDER: what the forms call @
form_files() (
    mkdir -p "$1/folder"
    cd "$1" || exit
    for disk in a b; do
        dd if=/dev/urandom of=$disk.raw bs=1M count=3 status=none
        truncate -s 8M $disk.raw
    done
    qemu-img convert -f raw -O qcow2 a.raw first.qcow2
    for format in qcow2 vmdk vdi vpc qed; do qemu-img convert -f raw -O $format b.raw base.$format; done
    cp base.qcow2 b.qcow2
    for below in base.qcow2 a.raw base.vmdk; do
        name=upon-${below#*.}.qcow2
        qemu-img create -q -f qcow2 -b $below -F "${below#*.}" "$name"
        qemu-io -c "write -P 7 1M 64k" "$name" >/dev/null
    done
    truncate -s 1M sliced.raw sliced.qcow2
    cat b.raw >>sliced.raw
    cat b.qcow2 >>sliced.qcow2
    truncate -s 9M sliced.qcow2
    truncate -s 1440K floppy.raw
    mkfifo pipe
)
# form_of NAME: its description, but not where its files lie, nor that each disk comes back as one whole file in the format qcow2
form_of() {
    virsh dumpxml --inactive --security-info "$1" | sed "
        /^      <backingStore type/,/^      <\/backingStore>/d
        /<backingStore\/>/d
        /<slices>/,/<\/slices>/d
        s/<driver name='qemu' type='[a-z0-9]*'/<driver name='qemu'/
        s/<disk type='volume'/<disk type='file'/
        s/<source pool='[^']*' volume='[^']*'/<source file=''/
        s/<source file='[^']*'/<source file=''/
        /<source file=''/s/\([^\/]\)>\$/\1\/>/
        /^      <\/source>/d
        /<nvram>/d
        s/\(<nvram.*>\)[^<]*<\/nvram>/\1<\/nvram>/
        /<genid>/d"
}
# beside SUFFIX: of such a description, what one with that name beside the original has as well
beside() { sed "/<name>\|<uuid>\|<mac address/d; s/-$1\>//g; s/ port='[-0-9]*' autoport='[a-z]*'//"; }
