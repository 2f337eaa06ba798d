"""A host that is not written in C++.

It knows the module by numbers alone: ids, places of operations in their tables, orders of
arguments, layouts of records. All of these are promises to hosts, and none may be changed to make
this test pass.
"""

import subprocess
import sys
import tempfile
import threading
import unittest
from ctypes import (CDLL, CFUNCTYPE, POINTER, Structure, addressof, byref, c_bool, c_char_p,
                    c_int32, c_int64, c_size_t, c_uint32, c_uint64, c_void_p, cast, memmove,
                    string_at)

OK = 0
NO_INTERFACE = c_int32(0x80000001).value
NOT_IMPLEMENTED = c_int32(0x80000043).value
NOT_FOUND = c_int32(0x8000004C).value

OBJECT, LOCATOR, FACTORY = 0, 0x84B5BC07, 0x80077A33
ALLOCATOR, TRACER = 0x9CCA5603, 0x6EF3329B

module = CDLL(sys.argv.pop())
libc = CDLL(None)
libc.malloc.restype = libc.realloc.restype = c_void_p


def call(instance, place, *arguments, result=c_int32):
    """Calls an operation of the module. The arguments are ctypes values."""
    operations = cast(instance, POINTER(POINTER(c_void_p))).contents
    return CFUNCTYPE(result)(operations[place])(instance, *arguments)


def release(instance):
    return call(instance, 1, result=c_uint32)


class HostObject:
    """What the module may call: a pointer to a table of functions."""

    def __init__(self, interface, *operations):
        """Each operation is (function, result, arguments...)."""
        self.interface = interface
        self.references = 1
        operations = [
            (self.add_ref, c_uint32),
            (self.release, c_uint32),
            (self.query_interface, c_int32, c_uint32, POINTER(c_void_p)),
            *operations,
        ]
        self.functions = [CFUNCTYPE(result, c_void_p, *arguments)(
            lambda this, *values, function=function: function(*values))
            for function, result, *arguments in operations]
        self.table = (c_void_p * len(operations))(*(cast(f, c_void_p) for f in self.functions))
        self.pointer = c_void_p(addressof(self.table))
        self.instance = c_void_p(addressof(self.pointer))

    def add_ref(self):
        self.references += 1
        return self.references

    def release(self):
        self.references -= 1
        return self.references

    def query_interface(self, interface, out):
        if interface not in (OBJECT, self.interface):
            return NO_INTERFACE
        self.add_ref()
        out[0] = self.instance
        return OK


class Allocator(HostObject):
    def __init__(self):
        super().__init__(ALLOCATOR, (self.alloc, c_void_p, c_size_t),
                         (self.realloc, c_void_p, c_void_p, c_size_t), (self.free, None, c_void_p))
        self.blocks = set()

    def alloc(self, size):
        return self.realloc(None, size)

    def realloc(self, block, size):
        self.blocks.discard(block)
        block = libc.realloc(c_void_p(block), c_size_t(size))
        self.blocks.add(block)
        return block

    def free(self, block):
        self.blocks.remove(block)
        libc.free(c_void_p(block))


class Tracer(HostObject):
    def __init__(self):
        super().__init__(TRACER, (self.get_buffer, c_int32, c_uint32, POINTER(c_void_p), c_uint32),
                         (self.commit, c_int32, c_void_p, c_uint32))
        self.lines = []

    def get_buffer(self, level, line, size):
        if line:
            line[0] = libc.realloc(c_void_p(line[0]), c_size_t(size))
        return OK

    def commit(self, line, length):
        self.lines.append(string_at(line, length).decode())
        libc.free(c_void_p(line))
        return OK


class Locator(HostObject):
    def __init__(self, *services):
        super().__init__(LOCATOR,
                         (self.get_interface, c_int32, c_uint32, c_uint32, POINTER(c_void_p)))
        self.services = services

    def get_interface(self, interface, key, out):
        for service in self.services:
            if service.interface == interface:
                return service.query_interface(interface, out)
        return NOT_FOUND


class Vector(Structure):
    """An empty one, filled with zeros, takes its memory from the process heap."""
    _fields_ = [('begin', c_void_p), ('end', c_void_p), ('capacity', c_void_p),
                ('allocator', c_void_p)]

    def take(self):
        data = string_at(self.begin, self.end - self.begin)
        libc.free(c_void_p(self.begin))
        return data


class Descriptor(Structure):
    _fields_ = [('id', c_uint32), ('name', c_char_p), ('size', c_uint32), ('fields', c_void_p),
                ('operations', c_void_p)]


class Extension(Structure):
    _fields_ = [('kind', c_uint32), ('secondary_flags', c_uint32), ('flags', c_uint32),
                ('reserved', c_uint32), ('value_size', c_uint32), ('detail', c_void_p),
                ('record', POINTER(POINTER(Descriptor))), ('value_operations', c_void_p)]


class Field(Structure):
    _fields_ = [('type', c_uint32), ('name', c_char_p), ('flags', c_uint32), ('offset', c_uint32),
                ('size', c_uint32), ('codec', c_void_p), ('transformator', c_void_p),
                ('extension', POINTER(Extension)), ('reserved', c_void_p)]


def bytes_range(data):
    """A range is two arguments: where it begins and where it ends."""
    begin = cast(c_char_p(data), c_void_p).value
    return c_void_p(begin), c_void_p(begin + len(data))


class ForeignHostTest(unittest.TestCase):
    def setUp(self):
        self.allocator, self.tracer = Allocator(), Tracer()
        self.locator = Locator(self.allocator, self.tracer)

    def tearDown(self):
        self.assertEqual(module.oxuCanUnloadModule(), 0)
        self.assertEqual(self.allocator.blocks, set())
        for service in (self.allocator, self.tracer, self.locator):
            self.assertEqual(service.references, 1)

    def find_factory(self, class_id):
        factory = c_void_p()
        result = module.oxuGetObjectFactory(self.locator.instance, c_uint32(class_id),
                                            byref(factory))
        return result, factory

    def make(self, class_id, interface):
        """An object from its factory, which has to have it."""
        result, factory = self.find_factory(class_id)
        self.assertEqual(result, OK)
        made = self.get(factory, 3, self.locator.instance, c_uint32(interface))
        release(factory)
        return made

    def create(self, class_id):
        """An object of the creation table."""
        context = (c_void_p * 7)(self.locator.instance)
        made = c_void_p()
        self.assertEqual(module.oxuCreateObject(c_uint32(class_id), context, byref(made)), OK)
        return made

    def get(self, instance, place, *arguments):
        """What an operation stores where its last argument points."""
        out = c_void_p()
        self.assertEqual(call(instance, place, *arguments, byref(out)), OK)
        return out

    def test_factories(self):
        self.assertEqual(self.find_factory(0xBAD1BAD1)[0], NOT_IMPLEMENTED)

        _, factory = self.find_factory(0x7A9F68A5)
        self.assertEqual(module.oxuCanUnloadModule(), 1)
        for interface in (OBJECT, FACTORY):
            self.assertEqual(self.get(factory, 2, c_uint32(interface)).value, factory.value)
            self.assertEqual(release(factory), 1)
        other = c_void_p(1)
        self.assertEqual(call(factory, 2, c_uint32(LOCATOR), byref(other)), NO_INTERFACE)
        self.assertIsNone(other.value)

        self.locator.services = [self.allocator]
        self.assertEqual(call(factory, 3, self.locator.instance, c_uint32(OBJECT), byref(other)),
                         NOT_FOUND)
        self.assertEqual(release(factory), 0)

    def test_descriptors(self):
        catalog = self.create(0xA24DD4B6)
        registry = self.make(0xD7F83506, 0x9F0EFFD8)
        provider = self.get(registry, 2, c_uint32(0xFE7DA4E6))
        self.assertEqual(call(registry, 3, catalog), OK)

        error = cast(self.get(provider, 3, c_uint32(0x2E45E966)), POINTER(Descriptor)).contents
        self.assertEqual((error.id, error.name), (0x2E45E966, b'Error'))
        fields = []
        for field in cast(error.fields, POINTER(Field)):
            if field.flags == 0xFFFFFFFF:
                break
            fields.append((field.name, field.type, field.flags))
        self.assertEqual(fields, [
            (b'componentId', 0xBEF53F3B, 0x20010000),
            (b'severity', 0x12, 0),
            (b'what', 0x21, 0),
            (b'sourceLocation', 0x1E8927A6, 0x20010000),
            (b'callStack', 0x3DE0E0C0, 0x20010000),
            (b'properties', 0x1C75E492, 0x12000),
        ])
        component = cast(error.fields, POINTER(Field)).contents.extension.contents
        self.assertEqual((component.kind, component.flags), (2, 0x20010000))
        self.assertEqual(component.record.contents.contents.name, b'ComponentId')

        self.assertEqual(call(provider, 3, c_uint32(0x12345678), byref(c_void_p())), NOT_FOUND)
        self.assertEqual(call(registry, 4, catalog), OK)
        for instance in (provider, registry, catalog):
            release(instance)

    def test_streams(self):
        factory = self.create(0xA8B8B2F5)
        creator = self.get(factory, 2, c_uint32(0x5A039E5E))
        stream = self.get(creator, 3)
        count, position = c_uint32(), c_uint64()
        self.assertEqual(call(stream, 4, c_char_p(b'0123456789'), c_uint32(10), byref(count)), OK)
        self.assertEqual(count.value, 10)
        self.assertEqual(call(stream, 5, c_uint32(2), c_int64(-4), byref(position)), OK)
        self.assertEqual(position.value, 6)
        self.assertEqual(call(stream, 8, c_uint64(9)), OK)
        read = (c_uint32 * 4)()
        self.assertEqual(call(stream, 3, read, c_uint32(16), byref(count)), OK)
        self.assertEqual(string_at(read, count.value), b'678')
        self.assertEqual(call(stream, 7, byref(position)), OK)
        self.assertEqual(position.value, 9)
        for instance in (stream, creator, factory):
            release(instance)

    def test_timer_calls_host(self):
        called = threading.Event()
        task = HostObject(0xE8305A5D, (lambda context: called.set() or OK, c_int32, c_void_p))
        root = self.make(0x27C14243, LOCATOR)
        timer = self.get(root, 3, c_uint32(0xCCD50778), c_uint32(0))
        self.assertEqual(call(timer, 3, task.instance, c_uint32(1)), OK)
        self.assertTrue(called.wait(30))
        self.assertGreaterEqual(call(timer, 7, task.instance), 0)
        self.assertEqual(task.references, 1)

        shutdown = self.get(root, 2, c_uint32(0xFE614BF3))
        self.assertEqual(call(shutdown, 3), OK)
        for instance in (timer, shutdown, root):
            release(instance)

    def test_rsa(self):
        def openssl(*arguments, data=None):
            return subprocess.run(['openssl', *arguments], input=data, check=True,
                                  stdout=subprocess.PIPE, stderr=subprocess.DEVNULL).stdout

        provider = self.make(0x7A9F68A5, 0xC44E6673)
        ciphers = self.get(provider, 3, c_int32(1), c_int32(0), c_int32(3))
        importer = self.get(provider, 4, c_uint32(1))
        self.assertLess(call(importer, 3, *bytes_range(b'no key'), c_uint32(1), c_uint32(3),
                             byref(c_void_p())), 0)
        self.assertIn('tesk_crypt\tUnable to convert pem key', self.tracer.lines[-1])

        secret = b'x' * 245
        with tempfile.NamedTemporaryFile() as private:
            openssl('genrsa', '-out', private.name, '2048')
            public = openssl('rsa', '-in', private.name, '-pubout')
            key = self.get(importer, 3, *bytes_range(public), c_uint32(1), c_uint32(3))
            cipher = self.get(ciphers, 3, c_uint32(1), key)
            block = Vector()
            self.assertEqual(call(cipher, 4, *bytes_range(secret), c_bool(False), byref(block)), OK)
            self.assertEqual(openssl('pkeyutl', '-decrypt', '-inkey', private.name,
                                     data=block.take()), secret)
        for instance in (cipher, key, importer, ciphers, provider):
            release(instance)


if __name__ == '__main__':
    unittest.main()
