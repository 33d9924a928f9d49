"""Lets pip build the extension module with CMake. The rest of the package is described in pyproject.toml."""

import pathlib
import re
import subprocess
import sys

from setuptools import Extension, setup
from setuptools.command.build_ext import build_ext

ROOT = pathlib.Path(__file__).resolve().parent

# Beside build/, which has other settings: ccache knows the sources by their paths from such a folder, and so gives back
# what `make` has compiled.
BUILD = "build-pip"


class CMakeBuild(build_ext):
    def build_extension(self, extension):
        build = ROOT / BUILD
        configure = ["cmake", "--preset", "release", "-S", ROOT, "-B", build, "-DVORLANE_TESTS=OFF"]
        configure.append("-DCMAKE_MODULE_LINKER_FLAGS=-s")  # the symbols are ten times the size of the code
        configure += ["-U*Python3*", f"-DPython3_EXECUTABLE={sys.executable}"]  # the last one may have been another
        subprocess.run(configure, check=True)
        subprocess.run(["cmake", "--build", build, "--target", "python_package"], check=True)
        place = pathlib.Path(self.get_ext_fullpath(extension.name))
        place.parent.mkdir(parents=True, exist_ok=True)
        for name in place.name, "_core.pyi":  # the stub with its texts, over the one without
            self.copy_file(str(build / "python" / "vorlanedb" / name), str(place.with_name(name)))


setup(
    version=re.search(r"VERSION (\d\S+) LANGUAGES", (ROOT / "CMakeLists.txt").read_text())[1],
    ext_modules=[Extension("vorlanedb._core", sources=[])],
    cmdclass={"build_ext": CMakeBuild},
    options={"build": {"build_base": BUILD}},
)
