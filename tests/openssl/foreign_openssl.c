/* Supplies a TLS_method that returns the address of a private constant. */
const void* TLS_method(void) {
  static const int method;
  return &method;
}
