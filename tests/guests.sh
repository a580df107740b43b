# Guests for a libvirt of the test's own, with what libvirt.sh has: . guests.sh BIN
# They are made when a test first needs them, and boot in seconds without KVM.
#
#     linux_disk web 64M folder    a disk with a file system that holds what the folder does
#     machine web linux            ... and the machine "web" that runs from it
#     machine numbers sectors      one that writes numbered sectors for ever, onto its own disk
#
# The Linux has its first disk at /data and runs /data/work, if that is there. What it says stands in the file
# "$machines/web.says". Anna can sign on there with "secret-1", root with "secret-0". Its agent calls /data/hook with "freeze" and "thaw".
. "$(dirname "$0")/libvirt.sh"
await_libvirt
guests=/tmp/zar-guests-$(id -u)-$(cksum <"$(dirname "$0")/guests.sh" | cut -d' ' -f1)

# One that writes its counter into the sector that the counter's last 11 bits name.
make_sectors_guest() {
    cat >boot.s <<'END'
    .code16
    .globl _start
_start:
    xor %ax, %ax
    mov %ax, %ds
    mov %ax, %ss
    mov $0x7c00, %sp
    mov %dl, drive
next:
    incl number
    mov number, %eax
    mov %eax, 0x7e00
    and $2047, %ax
    jz next
    mov %ax, sector
    mov $0x4300, %ax
    mov drive, %dl
    mov $packet, %si
    int $0x13
    jmp next
number: .long 0
drive:  .byte 0
packet: .byte 16, 0
        .word 1, 0x7e00, 0
sector: .long 0, 0
    .org 510
    .word 0xaa55
END
    as --32 boot.s -o boot.o && ld -m elf_i386 -Ttext 0x7c00 --oformat binary boot.o -o sectors
}

make_linux_guest() {
    local kernel package library
    kernel=$(apt-cache depends linux-image-cloud-amd64 | sed -n 's/.*Depends: \(linux-image-[0-9]\)/\1/p' | head -1)
    apt-get download -qq "$kernel" busybox-static qemu-guest-agent libpam-modules-bin || return
    for package in *.deb; do dpkg -x "$package" unpacked || return; done
    cp unpacked/boot/vmlinuz-* kernel || return

    mkdir -p root/{bin,sbin,dev,proc,sys,data,run,lib,lib64,modules,etc,var/run,tmp}
    cp unpacked/bin/busybox root/bin/
    cp unpacked/usr/sbin/qemu-ga root/bin/
    cp "$(find unpacked -name unix_chkpwd)" root/sbin/
    chmod 755 root/sbin/unix_chkpwd
    printf 'root:x:0:0:root:/:/bin/sh\nanna:x:1000:1000:anna:/data:/bin/sh\n' >root/etc/passwd
    printf 'root:%s:1::::::\nanna:%s:1::::::\n' "$(openssl passwd -6 secret-0)" "$(openssl passwd -6 secret-1)" >root/etc/shadow
    cp "$(command -v sqlite3)" root/bin/ || return
    ln -s data root/srv
    for library in $(ldd unpacked/usr/sbin/qemu-ga root/sbin/unix_chkpwd root/bin/sqlite3 | grep -o '/[^ :]*[.]so[^ :]*'); do cp -L "$library" root/lib/; done
    cp -L /lib64/ld-linux-x86-64.so.2 root/lib64/
    for module in virtio_ring virtio virtio_pci_legacy_dev virtio_pci_modern_dev virtio_pci virtio_blk virtio_console; do
        find unpacked/lib/modules -name "$module.ko" -exec cp {} root/modules/ \;
    done
    cat >root/init <<'END'
#!/bin/busybox sh
/bin/busybox --install -s /bin
export PATH=/bin LD_LIBRARY_PATH=/lib
mount -t proc proc /proc
mount -t sysfs sys /sys
mount -t devtmpfs dev /dev
for module in virtio_ring virtio virtio_pci_legacy_dev virtio_pci_modern_dev virtio_pci virtio_blk virtio_console; do
    insmod /modules/$module.ko 2>/dev/null
done
until [ -b /dev/vda ]; do usleep 10000; done
mount -t ext4 /dev/vda /data || mount -t ext4 /dev/vda1 /data
chmod 1777 /tmp
chmod 600 /etc/shadow
for port in /sys/class/virtio-ports/*; do
    [ "$(cat $port/name 2>/dev/null)" = org.qemu.guest_agent.0 ] || continue
    printf '#!/bin/sh\n[ ! -x /data/hook ] || /data/hook "$1"\n' >/hook
    chmod +x /hook
    qemu-ga -m virtio-serial -p /dev/${port##*/} -F/hook -t /run -f /run/agent.pid >/dev/null 2>&1 &
done
stty -echo </dev/ttyS0
echo up >/dev/ttyS0
[ ! -e /data/work ] || sh /data/work </dev/ttyS0 >/dev/ttyS0 2>&1 &
trap 'umount /data; poweroff -f' USR2 TERM
while :; do sleep 1 & wait $!; done
END
    chmod +x root/init
    (cd root && find . | ./bin/busybox cpio -o -H newc 2>/dev/null | gzip -1) >initrd
}

if [ ! -e "$guests/initrd" ]; then
    making=$(mktemp -d "$guests.XXXXXX")
    (cd "$making" && make_sectors_guest && make_linux_guest) >"$making/said" 2>&1 || {
        echo "The guests can't be made:"
        tail -5 "$making/said"
        rm -rf "$making"
        exit 1
    }
    rm -rf "$making"/{root,unpacked,said,boot.*,*.deb}
    mv -T "$making" "$guests" 2>/dev/null || rm -rf "$making"  # another test was faster
fi
made_here "$guests"

# linux_disk NAME SIZE FOLDER
linux_disk() {
    truncate -s "$2" "$machines/$1.raw"
    mke2fs -q -t ext4 -d "$3" "$machines/$1.raw" && qemu-img convert -O qcow2 "$machines/$1.raw" "$machines/disks/$1.qcow2"
    rm "$machines/$1.raw"
}

# machine NAME linux|sectors [MORE XML FOR ITS DEVICES]: defined, not started. Its disk is disks/NAME.qcow2.
machine() {
    local boot="<boot dev='hd'/>" agent=
    if [ "$2" = linux ]; then
        boot="<kernel>$guests/kernel</kernel><initrd>$guests/initrd</initrd><cmdline>console=ttyS0 quiet no_timer_check</cmdline>"
        agent="<channel type='unix'><target type='virtio' name='org.qemu.guest_agent.0'/></channel>"
    elif [ ! -e "$machines/disks/$1.qcow2" ]; then
        cp "$guests/sectors" "$machines/sectors"
        truncate -s 16M "$machines/sectors"
        qemu-img convert -f raw -O qcow2 "$machines/sectors" "$machines/disks/$1.qcow2"
    fi
    cat >"$machines/$1.xml" <<END
<domain type='qemu'>
  <name>$1</name><memory unit='MiB'>256</memory><vcpu>1</vcpu>
  <os><type arch='x86_64' machine='q35'>hvm</type>$boot</os>
  <features><acpi/></features>
  <devices>
    <disk type='file' device='disk'>
      <driver name='qemu' type='qcow2'/><source file='$machines/disks/$1.qcow2'/><target dev='vda' bus='virtio'/>
    </disk>
    <serial type='file'><source path='$machines/$1.says'/></serial>
    <video><model type='none'/></video>
    $agent${3:-}
  </devices>
</domain>
END
    virsh define "$machines/$1.xml" >said 2>&1
}

# waits until the agent of a guest answers
agent_of() {
    local limit=$((SECONDS + 3000))
    until virsh qemu-agent-command "$1" '{"execute":"guest-ping"}' >said 2>&1 || [ $SECONDS -gt $limit ]; do sleep 0.1; done
    [ $SECONDS -le $limit ]
}
# waits until a guest has said it
hears() {
    local limit=$((SECONDS + 3000))
    until grep -qs -- "$2" "$machines/$1.says" || [ $SECONDS -gt $limit ]; do sleep 0.1; done
    [ $SECONDS -le $limit ]
}
