#pragma once

#include <Python.h>
#include <gtest/gtest.h>

namespace vorlane {

// Starts the Python that the module is built for. By itself it would take its modules from beside the first
// python3 in PATH, which may be another.
inline void start_interpreter() {
  if (Py_IsInitialized()) return;
  PyConfig config;
  PyConfig_InitPythonConfig(&config);
  config.install_signal_handlers = 0;
  PyConfig_SetBytesString(&config, &config.program_name, VORLANE_PYTHON);
  const PyStatus status = Py_InitializeFromConfig(&config);
  PyConfig_Clear(&config);
  ASSERT_FALSE(PyStatus_Exception(status)) << status.err_msg;
}

}  // namespace vorlane
