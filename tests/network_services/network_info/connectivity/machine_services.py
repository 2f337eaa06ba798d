"""Plays the services of a machine on a system bus of its own, with python3-dbusmock.

Prints the bus's address and then, for each line that it reads, "done" when it has happened:

  connect INTERFACE ZONE   NetworkManager has a connection in that firewall zone ("" for none)
  check INTERFACE NUMBER   what NetworkManager's check of the Internet over IPv4 has found
  zone INTERFACE ZONE      the connection is in another zone
  firewall INTERFACE ZONE  firewalld runs and has an interface in that zone, others in "internal";
                           for a number of SECONDS behind that it keeps the first who asks waiting
  pause                    all of them are too busy to answer, until "resume"
  suffix INDEX DOMAIN      systemd-resolved runs and has that domain for an interface, and
                           "everywhere.test" for the machine
"""

import os
import shlex
import signal
import subprocess
import sys
import tempfile

import dbus
import dbusmock

MOCK = "org.freedesktop.DBus.Mock"
MANAGER = "org.freedesktop.NetworkManager"
DEVICE = MANAGER + ".Device"
FIREWALL = "org.fedoraproject.FirewallD1"
RESOLVED = "org.freedesktop.resolve1"


class Services(dbusmock.DBusTestCase):
    def start(self):
        self.start_system_bus()
        self.bus = self.get_dbus(system_bus=True)
        self.children = [
            self.spawn_server_template("networkmanager", stdout=subprocess.DEVNULL)[0]]
        self.profiles = {}
        manager = self.mock(MANAGER, "/org/freedesktop/NetworkManager")
        manager.AddProperty(MANAGER, "ConnectivityCheckEnabled", True)

    def stop(self):
        self.resume()
        for child in self.children:
            child.terminate()
            child.wait()
        self.tearDownClass()

    def mock(self, service, path, interface=MOCK):
        return dbus.Interface(self.bus.get_object(service, path), interface)

    def spawn(self, service, path, interface):
        self.children.append(self.spawn_server(service, path, interface, system_bus=True,
                                               stdout=subprocess.DEVNULL))

    def connect(self, interface, zone):
        manager = self.mock(MANAGER, "/org/freedesktop")
        device = manager.AddEthernetDevice(interface, interface, 100)
        self.mock(MANAGER, device).AddProperty(DEVICE, "Ip4Connectivity", dbus.UInt32(4))
        settings = self.mock(MANAGER, "/org/freedesktop/NetworkManager/Settings",
                             MANAGER + ".Settings")
        profile = settings.AddConnection(
            {"connection": {"id": interface, "type": "802-3-ethernet", "zone": zone}})
        manager.AddActiveConnection([device], profile, "/", interface, 2)
        self.profiles[interface] = profile

    def check(self, interface, number):
        device = self.mock(MANAGER, "/org/freedesktop/NetworkManager/Devices/" + interface)
        device.UpdateProperties(DEVICE, {"Ip4Connectivity": dbus.UInt32(int(number))})

    def zone(self, interface, zone):
        profile = self.mock(MANAGER, self.profiles[interface], MANAGER + ".Settings.Connection")
        profile.Update({"connection": {"zone": zone}})

    def firewall(self, interface, zone, busy=0):
        path = "/org/fedoraproject/FirewallD1"
        if not self.bus.name_has_owner(FIREWALL):
            self.spawn(FIREWALL, path, FIREWALL)
        firewall = self.mock(FIREWALL, path)
        firewall.AddMethod(FIREWALL + ".zone", "getActiveZones", "", "a{sa{sas}}",
                           f"import time; time.sleep(0 if hasattr(self, 'asked') else {busy}); "
                           f"self.asked = True; ret = {{{zone!r}: {{'interfaces': [{interface!r}]}}}}")
        firewall.AddMethod(FIREWALL, "getDefaultZone", "", "s", "ret = 'internal'")
        firewall.EmitSignal(FIREWALL, "Reloaded", "", [])

    def pause(self):
        for child in self.children:
            child.send_signal(signal.SIGSTOP)

    def resume(self):
        for child in self.children:
            child.send_signal(signal.SIGCONT)

    def suffix(self, index, domain):
        path = "/org/freedesktop/resolve1"
        manager = RESOLVED + ".Manager"
        self.spawn(RESOLVED, path, manager)
        domains = dbus.Array([(0, "everywhere.test", False), (int(index), "asked.test", True),
                              (int(index), domain, False)], signature="(isb)")
        self.mock(RESOLVED, path).AddProperty(manager, "Domains", domains)


with tempfile.TemporaryDirectory() as folder:
    tempfile.tempdir = folder  # python3-dbusmock leaves its own there
    services = Services()
    services.start()
    try:
        print(os.environ["DBUS_SYSTEM_BUS_ADDRESS"], flush=True)
        for line in sys.stdin:
            command, *arguments = shlex.split(line)
            getattr(services, command)(*arguments)
            print("done", flush=True)
    finally:
        services.stop()
