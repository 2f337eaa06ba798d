# Writes the bytes of the sample record (MakeFull in sample_record.h) with nothing but pack, whose
# "w" is the varint of the binary form.
use strict;
use warnings;

sub number { pack 'w', @_ }
sub text { pack 'w/a*', @_ }
sub wide { join '', map { pack 'w', $_ } scalar(@_), @_ }    # units of UTF-16
sub vector { join '', pack('w', scalar @_), @_ }
sub record { pack 'V/a*', join '', @_ }
sub reference { join '', "\x01", pack('w', shift), record(@_) }
sub double { pack 'w', unpack 'Q<', pack 'd<', @_ }
sub point { record(pack('c', $_[0]), number($_[1])) }

my ($point, $host, $part, $screw, $sample) = map { 0x5A000000 + $_ } 1 .. 5;

binmode STDOUT;
print pack('vv', 1, 0), number($sample),
  record(number(300), text('abc')),                 # the base
  "\x01", 'x', pack('c', -2), pack('v', 8080),      # flag, letter, tiny, port
  number(0xFFFFFFFE), number(18446744073709551614), # delta, count
  double(0.1), number(unpack 'V', pack 'f<', -1.5), # ratio, share
  pack('v', 1), number(133000000000000000),         # color, time
  text('a name that does not fit into the string itself'),
  wide(0xE9, 0x20AC, 0x8000, unpack 'C*', ' wide'),
  text('ten chars.'), wide(0xB5, ord 'm'),          # tag, unit
  text("\x01\x02\xFF"), text("\xA0\xA1\xA2\xA3\xA4\xA5"), text("\x09\x08\x07"),
  number(0),                                        # nothing
  number(6), number(18446744073709551611),
  number(14), text('in a variant'),
  number(17), reference($point, "\x01", number(2)),
  number(17), reference($point, "\x03", number(4)),
  vector(number(2) . "\x01", number(0), number(15) . wide(ord 'v')),
  number(1 << 32 | $point), point(5, 6),            # any
  point(-7, 8),
  number(1000), "\x01",                             # limit
  "\x01", number(60),                               # timeout
  "\x01", point(9, 10),
  "\x01", vector(text('one'), text('')),
  reference($screw, record(number(2), text('')), double(2.5)),
  record("\x04\x01\x00\x00\x0A"),                   # address
  vector(pack('v', 0), pack('v', 443), pack('v', 0)),
  vector(point(0, 0), point(11, 12)),
  vector(map { number($_) } 0, 127, 128, 0x4000, 0xFFFFFFFF),
  vector(text('first'), text('second')),
  vector(map { point($_, $_) } 1 .. 3),
  vector(record(wide(unpack 'C*', 'example.org'), pack 'v', 80),
         record(wide(unpack 'C*', '10.0.0.1'), pack 'v', 0)),
  vector(record("\x00"), record("\x04\x01\x00\xA8\xC0")),
  vector(reference($part, number(300), text('abc')), "\x00");
