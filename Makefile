# make run     builds the module and runs the example host
# make test    builds and runs all tests; SANITIZE=address or SANITIZE=thread for the sanitizers
# make bench   compares the framework's types with their standard counterparts

SANITIZE ?=
BUILD := build/$(or $(SANITIZE),release)

run: configure
	cmake --build $(BUILD) --target example
	$(BUILD)/host/example $(BUILD)/src/module/liboxu.so

test: configure
	cmake --build $(BUILD)
	ctest --test-dir $(BUILD) --output-on-failure -j4

bench: configure
	cmake --build $(BUILD) --target bench
	$(BUILD)/bench/bench

configure: dependencies
	cmake -S . -B $(BUILD) -G Ninja -DSANITIZE=$(SANITIZE)

dependencies:
	scripts/install-dependencies

.PHONY: run test bench configure dependencies
