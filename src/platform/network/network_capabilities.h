// What network information depends on that differs between systems.
#pragma once

namespace oxu::platform {

struct NetworkCapabilities {
  bool network_list = true;  // connectivity and categories can be had at all
  // A private network is a work network unless the key tree lists it as a home.
  bool home_groups = false;
  // Wireless networks may be seen only by a process of their own.
  bool wlan_in_work_service = false;
};

// Those of this system. Tests change them, while nothing reads them.
inline constinit NetworkCapabilities network_capabilities;

}  // namespace oxu::platform
