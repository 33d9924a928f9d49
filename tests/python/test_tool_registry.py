from types import SimpleNamespace

import pytest

from vorlanedb import OperationalError, ToolRegistry


def test_python_tools():
    tools = ToolRegistry()
    tools.register(SimpleNamespace(name="add", description="First.", input_schema={"type": "object"}))
    tools.register(SimpleNamespace(name="add", description="Second."))
    assert tools.specs() == [{"name": "add", "description": "Second.", "input_schema": {}}]
    assert (tools.names(), tools.contains("add"), tools.contains("ADD")) == (["add"], True, False)
    assert tools.permissions("add") == {"network": None, "filesystem": None, "exec": None}
    assert tools.permissions("other") is None

    class Meddling:
        name = property(lambda _: tools.add_list_dir([]))

    with pytest.raises(RuntimeError, match="Already borrowed"):
        tools.register(Meddling())


def test_permissions_name_canonical_paths(tmp_path):
    (tmp_path / "link").symlink_to(tmp_path)
    root = str(tmp_path.resolve())
    tools = ToolRegistry()
    tools.add_list_dir([root])
    tools.add_file_read([tmp_path / "link"])
    tools.add_file_write([tmp_path / "link"])
    tools.add_run_command(["ls", "cat", "ls"], tmp_path / "link", 1500)
    declared = {name: [group for group in tools.permissions(name).values() if group] for name in tools.names()}
    assert declared == {
        "list_dir": [{"read": [root], "write": []}],
        "file_read": [{"read": [root], "write": []}],
        "file_write": [{"read": [], "write": [root]}],
        "run_command": [{"programs": ["ls", "cat"], "working_dir": root, "timeout_ms": 1500}],
    }
    assert all(root in spec["description"] for spec in tools.specs())


def test_refused_tools():
    tools = ToolRegistry()
    with pytest.raises(OperationalError) as refusal:
        tools.add_list_dir(["/", "/no/such"])
    assert str(refusal.value) == (
        "tool list_dir failed: allowed root /no/such is not resolvable: No such file or directory (os error 2)"
    )
    for name in ["", ".", "bin/ls", "a\\b", "a..b", "a\u2003b", "a\x85", "run.BAT.", ".js"]:
        with pytest.raises(OperationalError, match='^tool run_command failed: allowed program ".*" must be a bare'):
            tools.add_run_command([name], "/", 1)
    assert tools.names() == []
