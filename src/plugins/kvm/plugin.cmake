pkg_check_modules(libvirt REQUIRED IMPORTED_TARGET libvirt)
plugin(virtual kvm LINK PkgConfig::libvirt PkgConfig::xml)
