"""Lets pip build the extension module with CMake. The rest of the package is described in pyproject.toml."""

import pathlib
import re
import subprocess
import sys

from setuptools import Extension, setup
from setuptools.command.build_ext import build_ext

ROOT = pathlib.Path(__file__).resolve().parent

# Not build/, whose settings are others. But as deep as that, since ccache knows files by their way from there: so what
# `make` has compiled is not compiled again.
BUILD = "build-pip"


class CMakeBuild(build_ext):
    def build_extension(self, extension):
        build = ROOT / BUILD
        configure = ["cmake", "--fresh", "-S", ROOT, "-B", build, "-G", "Ninja", "-DVORLANE_TESTS=OFF"]
        configure.append("-DCMAKE_MODULE_LINKER_FLAGS=-s")  # the symbols are ten times the size of the code
        subprocess.run([*configure, f"-DPython3_EXECUTABLE={sys.executable}"], check=True)
        subprocess.run(["cmake", "--build", build, "--target", "_core"], check=True)
        place = pathlib.Path(self.get_ext_fullpath(extension.name))
        place.parent.mkdir(parents=True, exist_ok=True)
        self.copy_file(str(build / "python" / "vorlanedb" / place.name), str(place))


setup(
    version=re.search(r"VERSION (\d\S+) LANGUAGES", (ROOT / "CMakeLists.txt").read_text())[1],
    ext_modules=[Extension("vorlanedb._core", sources=[])],
    cmdclass={"build_ext": CMakeBuild},
    options={"build": {"build_base": BUILD}},
)
