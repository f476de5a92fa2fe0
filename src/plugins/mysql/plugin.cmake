plugin(mysql mysql LINK PkgConfig::mysql ZLIB::ZLIB)
