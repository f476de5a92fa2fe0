plugin(SbtLink oracle)
# The older build has its own way to run scripts and to be asked.
plugin(SbtLink oracle-old OLDER)
glob_sources(oracle_sources src/plugins/oracle)
list(FILTER oracle_sources EXCLUDE REGEX "/(build|store_browse|rman_script|script_thread)\\.cc$")
target_sources(SbtLink_older_plugin_objects PRIVATE ${oracle_sources})
