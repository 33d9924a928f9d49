"""Queries beside SQLite, DuckDB and PostgreSQL, with the goals that they should reach.

Each engine is a process of its own. They run a line turn by turn, once to warm up and then five times, of which the
median counts; then their results are compared. A ratio is the peer's time by ours: below 1 the peer is faster.

DuckDB takes part when libduckdb.so lies below $DUCKDB_PREFIX or /opt/duckdb, as it does after
`npm install --prefix /opt/duckdb @duckdb/node-api`; PostgreSQL when its server is installed.
"""

import argparse
import contextlib
import dataclasses
import math
import pathlib
import re
import statistics
import sys

from queries import data, lines
from queries.engines import ENGINES
from queries.process import EngineProcess, measure, same_summaries, summarize

PATIENCE = 10  # seconds, after which a peer need not repeat a line
MEMORY_RATIO = 1.5  # our peak over the analytic queries by SQLite's, at most
PAIRS_MB = 50


@dataclasses.dataclass
class Figures:
    """Of one line."""

    line: lines.Line
    runs: dict  # by the name of the engine
    dissenters: list  # the peers whose result is not ours

    def seconds(self, engine):
        return statistics.median(run.seconds for run in self.runs[engine]) if engine in self.runs else None

    def peak_mb(self, engine):
        return max(run.peak_mb for run in self.runs[engine])


def run_line(line, processes, repetitions):
    runs = {process.name: [] for process in processes}
    for _ in range(1 + repetitions):
        for process in processes:
            if process.name == "ours" or sum(run.duration for run in runs[process.name]) < PATIENCE:
                runs[process.name].append(process.ask(measure, line))
    ours, *peers = [process for process in processes if runs[process.name][-1].seconds < math.inf]
    expected = peers and ours.ask(summarize, line)
    dissenters = [peer.name for peer in peers if not same_summaries(expected, peer.ask(summarize, line))]
    return Figures(line, {name: all_runs[1:] or all_runs for name, all_runs in runs.items()}, dissenters)


def show_time(seconds):
    if seconds is None:
        return "-"
    if seconds == math.inf:
        return "gave up"
    return f"{seconds * 1e6:.1f} us" if seconds < 1e-3 else f"{seconds * 1e3:.1f} ms"


class Report:
    """Runs the chosen lines, prints their figures as they come, and remembers what went wrong."""

    def __init__(self, options):
        self.options = options
        self.goals = 0
        self.missed = 0
        self.wrong_results = []

    def judge(self, is_met):
        self.goals += 1
        self.missed += not is_met
        return "met" if is_met else "MISSED"

    def choose(self, all_lines):
        return [line for line in all_lines if re.search(self.options.only, line.name, re.IGNORECASE)]

    def run(self, fill, chosen, peers):
        if not chosen:
            return
        names = ["ours", *(name for name in peers if name.lower() in self.options.peers and ENGINES[name].is_there())]
        with contextlib.ExitStack() as stack:
            processes = [
                stack.enter_context(contextlib.closing(EngineProcess(ENGINES[name], self.options.data, fill)))
                for name in names
            ]
            for line in chosen:
                figures = run_line(line, processes, self.options.runs)
                self.wrong_results += [f"{line.name}: {peer} has another result" for peer in figures.dissenters]
                yield figures

    @staticmethod
    def print_heading(title, rest):
        print(f"\n{title:24}{'ours':>11}{'cores':>6}{'MB':>5}{rest}")

    @staticmethod
    def print_line(figures, rest):
        cores = statistics.median(run.cores for run in figures.runs["ours"])
        ours = f"{show_time(figures.seconds('ours')):>11}{cores:6.1f}{figures.peak_mb('ours'):5.0f}"
        print(f"{figures.line.name:24}{ours}{rest}".rstrip(), flush=True)

    def beside(self, figures, peer):
        theirs, goal = figures.seconds(peer), figures.line.goals[peer]
        if theirs is None:
            return f"{'-':>12}{'':22}"
        ratio = theirs / figures.seconds("ours")
        return f"{show_time(theirs):>12}{ratio:8.2f}{goal:6g}  {self.judge(ratio >= goal):6}"

    def speed(self, title, fill, all_lines, peers):
        chosen, printed = self.choose(all_lines), []
        if chosen:
            self.print_heading(title, "".join(f"{peer:>12}{'ratio':>8}{'goal':>6}{'':8}" for peer in peers).rstrip())
        for figures in self.run(fill, chosen, peers):
            self.print_line(figures, "".join(self.beside(figures, peer) for peer in peers))
            printed.append(figures)
        return printed

    def peak_memory(self, all_figures):
        if len(all_figures) < len(lines.ANALYTICS) or "SQLite" not in all_figures[0].runs:
            return
        peaks = {name: max(figures.peak_mb(name) for figures in all_figures) for name in all_figures[0].runs}
        ratio = peaks["ours"] / peaks["SQLite"]
        print("peak memory:", ", ".join(f"{name} {peak:.0f} MB" for name, peak in peaks.items()), end="; ")
        print(f"{ratio:.2f} of SQLite's, at most {MEMORY_RATIO}: {self.judge(ratio <= MEMORY_RATIO)}")

    def cliffs(self):
        """Each may take twice the time of the faster peer, or a millisecond."""
        chosen, peers = self.choose(lines.CLIFFS), ["SQLite", "PostgreSQL"]
        if chosen:
            self.print_heading("cliffs", "".join(f"{heading:>12}" for heading in [*peers, "at most"]))
        for figures in self.run(data.shop, chosen, peers):
            theirs = [figures.seconds(peer) for peer in peers]
            rest = "".join(f"{show_time(seconds):>12}" for seconds in theirs)
            if any(theirs):
                bound = max(2 * min(filter(None, theirs)), 1e-3)
                rest += f"{show_time(bound):>12}  {self.judge(figures.seconds('ours') <= bound)}"
            self.print_line(figures, rest)

    def pairs(self):
        chosen = self.choose(lines.PAIRS)
        if chosen:
            self.print_heading("memory", f"{'at most':>12}")
        for figures in self.run(data.pairs, chosen, []):
            self.print_line(figures, f"{PAIRS_MB:9} MB  {self.judge(figures.peak_mb('ours') <= PAIRS_MB)}")


def parse_options():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--only", default="", metavar="REGEX", help="the lines in whose names it is found")
    parser.add_argument("--peers", default="sqlite,duckdb,postgresql", type=str.lower, help="some of them, or none")
    parser.add_argument("--runs", default=5, type=int, help="how many are measured")
    folder = pathlib.Path(__file__).resolve().parent.parent / "build" / "bench-data"
    parser.add_argument("--data", default=folder, type=pathlib.Path, help="where the databases are kept")
    return parser.parse_args()


def main():
    report = Report(parse_options())
    report.peak_memory(report.speed("a million rows", data.analytics, lines.ANALYTICS, ["SQLite", "DuckDB"]))
    report.speed("300,000 lines of orders", data.tpch, lines.TPCH, ["SQLite", "DuckDB"])
    report.speed("20,000 mails", data.mails, lines.MAILS, ["SQLite"])
    report.speed("calls from Python", data.items, lines.CALLS, ["SQLite"])
    report.speed("100,000 texts", data.texts, lines.TEXT_SEARCH, ["SQLite"])
    report.cliffs()
    report.pairs()
    if report.goals:
        print(f"\n{report.goals - report.missed} of {report.goals} goals are met")
    sys.exit("\n".join(report.wrong_results) or None)


if __name__ == "__main__":
    main()
