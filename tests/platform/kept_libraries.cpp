// Under the address sanitizer a library that is closed stays: what it has lost by then could not be told from
// our own leaks, since nothing names a library that has gone. Mesa loses 128 bytes on AMD's processors.
#ifdef __SANITIZE_ADDRESS__
extern "C" int dlclose(void* /*library*/) noexcept { return 0; }
#endif
