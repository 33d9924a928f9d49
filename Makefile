# The few commands of this project. Each first installs what it needs and this machine lacks. CMake and Ninja do the
# work, on all cores; see CMakePresets.json.
PYTHON := /usr/bin/python3
unexport PYTHONHOME # names the files of another Python, with which this one does not start
JOBS ?= $(shell nproc)

.PHONY: run test build benchmarks bench check eager asan fuzz format packages clean
.DEFAULT_GOAL := build
# Each command takes all cores as it is, and two of them would install packages or build in one folder at once.
.NOTPARALLEL:

# $(call with,GROUPS of scripts/packages.txt,COMMAND): installs what this machine lacks of them, then runs the command.
define with
	@scripts/install-packages $(1) || true
	@$(2)
	@scripts/install-packages --do-without $(1)
endef

# $(call compile,PRESET,TARGETS,GROUPS[,&& COMMAND that needs them too])
define compile
	$(call with,$(3),cmake --preset $(1) >/dev/null && cmake --build --preset $(1) -j $(JOBS) --target $(2) $(4))
endef

build:
	$(call compile,release,python_package,build)

run: build
	@PYTHONPATH=build/python $(PYTHON) examples/quickstart.py
	@echo
	@PYTHONPATH=build/python $(PYTHON) examples/memory.py
	@echo
	@PYTHONPATH=build/python $(PYTHON) examples/agent.py

test:
	$(call compile,release,python_package tests,build test,&& ctest --preset release -j $(JOBS) && \
	  PYTHONPATH=build/python $(PYTHON) -m pytest -q tests/python)

benchmarks:
	$(call compile,release,python_package benchmarks,build bench)

bench: benchmarks
	@scripts/bench

check:
	$(call with,check,scripts/check)

# Small tables take the ways of large ones in this build: src/base/eager.h tells how. The scripts must give the same
# answers, and so must what one attacks with PYTHONPATH=build-eager/python.
eager:
	$(call compile,eager,python_package test_sql,build test)
	@build-eager/test_sql --gtest_brief=1

asan:
	$(call compile,asan,tests,build test)
	@ctest --preset asan -j $(JOBS)

# `make fuzz FUZZ=parser SECONDS=600` runs tests/fuzz/parser_fuzz.cc for ten minutes.
fuzz: FUZZ ?= parser
fuzz: SECONDS ?= 60
fuzz:
	$(call compile,fuzz,$(FUZZ)_fuzz,build fuzz)
	@build-fuzz/$(FUZZ)_fuzz -artifact_prefix=build-fuzz/ -max_total_time=$(SECONDS)

format:
	$(call with,check,scripts/format)

# What `pip install` needs.
packages:
	@rm -f build/done-without
	@scripts/install-packages build

clean:
	@rm -rf build build-*
