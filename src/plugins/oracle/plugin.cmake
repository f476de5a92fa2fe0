plugin(SbtLink oracle)
