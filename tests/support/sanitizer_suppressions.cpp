// The references to an exception are counted inside the C++ library, where the thread sanitizer
// doesn't see it. So when a task's failure is read on one thread and dropped on another, it takes
// the exception's end for a race. And from a thread that has cloned a process it takes no locks
// into account any more, nor its end.
extern "C" [[gnu::visibility("default")]] const char* __tsan_default_suppressions() {
  return "race:std::__exception_ptr::exception_ptr::_M_release\nrace:platform/accounts/stand_in.cpp\n";
}

// The NTLM plug-in loses some memory in each exchange. GSSAPI itself may lose its handle of a
// plug-in, in any program that uses libcurl.
extern "C" [[gnu::visibility("default")]] const char* __lsan_default_suppressions() {
  return "leak:gssntlmssp.so\nleak:krb5int_open_plugin\n";
}

// Where a library's thread-local variables happen to begin a page, GCC 12 reads their place and
// size from the bytes before them, and the search for leaks crashes at the program's end. Without
// this interceptor it finds what they hold, too.
extern "C" [[gnu::visibility("default")]] const char* __lsan_default_options() {
  return "intercept_tls_get_addr=0";
}
