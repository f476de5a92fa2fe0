# Virtual machines of vSphere servers: what both builds of the plug-in are made of, the newer and the older one, and the program
# that moves configuration files.
set(vsphere_libraries PkgConfig::curl PkgConfig::xml OpenSSL::Crypto ${CMAKE_DL_LIBS})
glob_sources(vsphere_sources src/plugins/vsphere)
objects(vsphere "${vsphere_sources}" PkgConfig::jsoncpp ${vsphere_libraries})
target_compile_options(vsphere_objects PRIVATE -fvisibility=hidden -fno-gnu-unique)
plugin(vmware vmware LINK vsphere ${vsphere_libraries})
plugin(vmware vmware-old OLDER LINK vsphere ${vsphere_libraries})
add_executable(dsxfer src/plugins/dsxfer/dsxfer.cc)
target_link_libraries(dsxfer PRIVATE PkgConfig::curl)
install(TARGETS dsxfer RUNTIME DESTINATION sbin)
