# The everyday commands, over the presets of CMakePresets.json: make check PRESET=sanitized
PRESET ?= release
PREFIX ?= /usr/local
CMAKE_FLAGS ?=

BUILD = cmake --build --preset $(PRESET)

.PHONY: example check install benchmark configure clean

example: configure  ## builds the library and runs examples/quickstart.cc
	$(BUILD) --target quickstart
	build/$(PRESET)/examples/quickstart

check: configure  ## builds and runs all tests
	$(BUILD)
	ctest --preset $(PRESET) --parallel $$(nproc)

install: configure  ## header, library, CMake package and pkg-config file under PREFIX
	$(BUILD) --target tabrinx
	cmake --install build/$(PRESET) --prefix "$(PREFIX)"

benchmark: configure  ## takes some minutes
	$(BUILD) --target benchmarks
	for program in build/$(PRESET)/benchmarks/*_benchmark; do $$program || exit; done

configure:
	@tools/install_packages.sh
	cmake --preset $(PRESET) --log-level=WARNING $(CMAKE_FLAGS)

clean:
	rm -rf build
