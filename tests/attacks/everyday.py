"""Databases as applications have them, and everyday statements for these, both random: what `costs` measures.

They have what applications have: a client, tenant or empty text in a third of all rows, columns that are mostly NULL,
ids that are texts, documents, two references to one table; and indexes that compute, sort without regard to case or
know few rows, views and triggers.

The statements are pages, joins, searches, groups and changes. They say the same in various words, as `a IN (b, c)` for
`a = b OR a = c`. Half of the joins, and of the views that join, have their tables in any order: with commas or CROSS
JOIN, with LEFT JOINs between, and with conditions in WHERE or at a later ON than that of their table.

A condition compares a column, or what people work out of it as its year, with a value, another column or today. It may
stand wherever one can: in WHERE, in ON, in views, and in subqueries, where it may read the row around them.
"""

import collections, datetime, itertools, re

# Tables with their columns. What is called like a table refers to it, and so does `creator:staff`. Without an id, all
# references are the key.
SCHEMAS = """
client id name city gone, product id name kind price cents, bill id client closed, item id client bill product amount
member id name city born gone, topic id creator:member name day, post id topic member day gone body, vote post member
folder id folder name, note id folder name day done body, tag id name kind, label note tag
account id name kind, partner id name city, booking id partner day closed memo, entry id booking partner account price
team id name, person id team name gone, task id person name kind done price, work id task person day amount memo
staff id name email gone, job id creator:staff assignee:staff name state due, remark id job staff day
user id name email, follow follower:user followed:user, post id user day gone, message id sender:user receiver:user day
school id name city, pupil id school name email, course id school name, mark id pupil course day amount
club id name city, game id home:club away:club day state, device id club name, event id device day state data
"""

# Types of columns, and what row `i` has there. `h` is a number below a million that looks random.
YEAR = datetime.date.today().year - 4  # the first of six, so that most days are over
DAY = f"MAKE_DATE({YEAR} + {{0}} / 336, 1 + {{0}} / 28 % 12, 1 + {{0}} % 28)"
WORDS = " || ' w' || ".join(f"(h % {count})" for count in (9, 101, 1009, 9001))
DATA = """'{"name": "name ' || i || '", "kind": "kind ' || (h % 8) || '", "amount": ' || (h % 12) || '}'"""
COLUMNS = {
    "tenant": ("INTEGER", "i % 20 * (i % 20) / 60"),  # the first of seven has 40 %
    "price": ("INTEGER", "h % 5000"),
    "amount": ("INTEGER", "h % 12"),
    "cents": ("INTEGER AS (price * 100) STORED", None),
    "name": ("TEXT", "'name ' || i"),
    "email": ("TEXT", "CASE WHEN h % 2 = 0 THEN 'email ' ELSE 'Email ' END || (h % 90000)"),
    "city": ("TEXT", "'city ' || (h % 50)"),
    "kind": ("TEXT", "'kind ' || (h % 8)"),
    "state": ("TEXT", "CASE WHEN h % 100 = 0 THEN 'state 1' ELSE 'state ' || (2 + h % 3) END"),
    "memo": ("TEXT", "CASE WHEN h % 4 = 0 THEN 'memo ' || (h % 9000) END"),
    "body": ("TEXT", f"'w' || {WORDS}"),
    "letter": ("TEXT", f"REPLACE(REPLACE(SUBSTR('{20 * 'x'}', 1, 9 + h % 12), 'x', '{20 * 'y'}'), 'y', 'dear ' || (h % 9000))"),
    "data": ("JSONB", DATA),
    "born": ("DATE", DAY.format("(h % 2000)")),
    "day": ("DATE", DAY.format("(i * 2000 / ROWS)")),
    "closed": ("DATE", f"CASE WHEN h % 9 > 0 THEN {DAY.format('(i * 2000 / ROWS)')} END"),
    "at": ("TIMESTAMP", f"DATETIME({DAY.format('(i * 2000 / ROWS)')} || ' ' || (10 + h % 9) || ':30:00')"),
    "due": ("DATE", f"CASE WHEN h % 50 = 0 THEN {DAY.format('(h % 2000)')} END"),
    "gone": ("BOOLEAN", "h % 10 = 0"),
    "done": ("BOOLEAN", "h % 3 > 0"),
}

# The id of row `i`: its number, or a text in no order, as an application makes it.
KEYS = {"INTEGER": "{}", "TEXT": "'id ' || ({} * 7919 % 1000003)"}

# How conditions, orders and indexes read some columns. The last word in small letters tells which values they have.
DATES = ["EXTRACT(YEAR FROM {})", "STRFTIME('%Y-%m', {})", "DATE_TRUNC('month', {})"]
READINGS = {
    "name": ["{}", "{}", "{}", "LOWER({})", "{} COLLATE NOCASE"],
    "email": ["LOWER({})", "{} COLLATE NOCASE"],
    "day": ["{}"] * 9 + DATES,
    "born": ["{}", *DATES],
    "at": ["{}", "CAST({} AS DATE)", "CAST({} AS DATE)", *DATES[:2]],
    "data": ["({} ->> 'name')", "({} ->> 'kind')", "CAST({} ->> 'amount' AS INTEGER)"],
}

# What an application says of a table again and again: in conditions, in views, and in indexes of few rows.
HABITS = {"tenant": "{} = 0", "state": "{} = 'state 1'", "due": "{} IS NOT NULL", "closed": "{} IS NULL"}
HABITS |= {"gone": "NOT {}", "done": "{}"}

# What stands for a date or time that hangs on today.
CLOCK = {"DATE": ["CURRENT_DATE", "CURRENT_DATE - 30"], "TIMESTAMP": ["NOW()", "NOW() - INTERVAL '30 days'"]}

# Other words for `=`.
EQUALITIES = ["{1} = {0}", "{0} IN ({1})", "{0} IS NOT DISTINCT FROM {1}", "NOT {0} <> {1}"]

# Equalities that compute what they compare, by its type.
COMPUTED = {"INTEGER": ["{} + 0 = {}", "COALESCE({}, 0) = {}", "CAST({} AS TEXT) = CAST({} AS TEXT)"]}
COMPUTED |= {"TEXT": ["LOWER({}) = LOWER({})", "COALESCE({}, '') = {}"]}

Source = collections.namedtuple("Source", "name table columns")

# Rows of a table whose `column` is the `key` of the other table's rows belong to these.
Link = collections.namedtuple("Link", "column other key")

# A source as it stands in FROM, and what ties it to others: nothing, if it is the first.
Join = collections.namedtuple("Join", "how text name tie")


def kind_of(text):
    """The column whose values a text has. A view has `member_name` from the `name` of another table."""
    return re.findall("[a-z]+", text)[-1]


def sources_of(condition):
    return set(re.findall(r"(\w+)\.", condition))


def waits_for(join, other):
    """A LEFT JOIN stands behind all that it reads, and before all that reads it."""
    return join != other and "LEFT JOIN" in (join.how, other.how) and other.name in sources_of(join.tie)


class Writer:
    """Writes a random database, and everyday statements for it. These come with whether their rows are certain."""

    def __init__(self, rng):
        specs = [spec.split() for spec in rng.choice(SCHEMAS.strip().splitlines()).split(",")]
        most = rng.choice([8_000] * 4 + [20_000] * 3 + [60_000] * 2 + [200_000])
        self.rng, self.aliases, self.views = rng, 0, collections.defaultdict(list)
        has_words = any("body" in spec for spec in specs)  # SQLite finds these by numbers
        self.key_type = "TEXT" if rng.random() < 0.15 and not has_words else "INTEGER"
        self.tables, self.parents, self.twins, self.often = {}, {}, {}, {}
        for name, *columns in specs:
            pairs = [column.split(":") for column in columns]
            self.tables[name] = [column for column, *_ in pairs]
            self.parents[name] = {pair[0]: pair[-1] for pair in pairs if pair[-1] in (spec[0] for spec in specs)}
            for column, other in itertools.permutations(self.parents[name], 2):
                if self.parents[name][column] == self.parents[name][other]:
                    self.twins[column] = other  # the creator of a job and its assignee
        self.sizes = {name: most // rng.choice([3, 10, 100, 1000]) for name in self.tables} | {specs[-1][0]: most}
        for name, columns in self.tables.items():  # long rows lie elsewhere in the file than short ones
            if self.sizes[name] <= 20_000 and rng.random() < 0.2:
                columns.append("letter")
        common = rng.choice([[], ["kind"], ["tenant"]])
        for columns in self.tables.values():
            more = rng.sample(["email", "state", "due", "data", "at", "born", "price"], rng.choice([0, 1, 1, 2, 3]))
            columns += [column for column in common + more * ("id" in columns) if column not in columns]

    def type_of(self, text):
        return COLUMNS.get(kind_of(text), [self.key_type])[0].split()[0]

    def siblings(self, table):
        """To what refers to the same as its rows."""
        others = [(key, other, parent) for other, its in self.parents.items() for key, parent in its.items()]
        return [Link(column, other, key) for column, mine in self.parents[table].items()
                for key, other, parent in others if parent == mine]  # fmt: skip

    def links(self, table):
        """To what it refers, to what refers to it, and to pairs without an id that refer to the same."""
        links = [Link(column, parent, "id") for column, parent in self.parents[table].items()]
        for other, parents in self.parents.items():
            links += [Link("id", other, key) for key, parent in parents.items() if parent == table]
            if other != table and not ("id" in self.tables[table] and "id" in self.tables[other]):
                links += [link for link in self.siblings(table) if link.other == other]
        return links

    def children(self, table):
        return [link for link in self.links(table) if link.column == "id" and link.other != table]

    def keys(self, table):
        return ["id"] if "id" in self.tables[table] else [*self.parents[table]]

    def filled(self, table):
        """The columns that are not computed."""
        return [column for column in self.tables[table] if column != "cents"]

    def read(self, name):
        return self.rng.choice(READINGS.get(kind_of(name), ["{}"])).format(name)

    def habits(self, columns, prefix=""):
        return [text.format(prefix + column) for column, text in HABITS.items() if column in columns]

    def definitions(self):
        rng, numbers = self.rng, itertools.count(1)
        for table, columns in self.tables.items():
            types = [f"{column} {COLUMNS.get(column, [self.key_type])[0]}" for column in columns]
            yield f"CREATE TABLE {table} ({', '.join(types)}, PRIMARY KEY ({', '.join(self.keys(table))}))"
            yield self.insert(table)
            others = [column for column in columns if column not in ("tenant", "body", "letter")]
            indexed = [(parent,) for parent in self.parents[table]]
            for _ in range(rng.randint(1, 5)):
                names = rng.choice([[], ["tenant"]] if "tenant" in columns else [[]])
                names = names + rng.sample(others, rng.randint(1, 2))
                indexed.append(tuple(self.read(name) + rng.choice(["", "", "", " DESC"]) for name in names))
            for names in dict.fromkeys(indexed):
                unique = "UNIQUE " * (names == ("name",))
                where = rng.choice([""] * 9 + [f" WHERE {habit}" for habit in self.habits(columns)])
                yield f"CREATE {unique}INDEX x{next(numbers)} ON {table} ({', '.join(names)}){where}"
            if "body" in columns:
                yield f"CREATE INDEX words ON {table} USING fts (body)"
            yield from self.make_views(table, columns)
        for parent in self.tables:
            for _, child, key in self.children(parent):
                if "price" in self.tables[parent] and "amount" in self.tables[child]:
                    total = f"(SELECT SUM(amount) FROM {child} WHERE {key} = NEW.{key})"
                    change = f"SET price = {rng.choice(['price + NEW.amount', total])} WHERE id = NEW.{key}"
                    name = f"add_{child}_{key}"
                    yield f"CREATE TRIGGER {name} AFTER INSERT ON {child} BEGIN UPDATE {parent} {change}; END"

    def insert(self, table):
        """Some parents have far more children than others. One value may have a third of all rows, or nearly all."""
        values, primes = {}, [7919, 104729, 15485863, 611953, 1299709, 86028121, 49979687, 32452843]
        for prime, column in zip(itertools.cycle(primes), self.filled(table)):
            type, value = COLUMNS.get(column, ("INTEGER", "i"))
            if parents := self.sizes.get(self.parents[table].get(column)):
                value = f"h % 1000 * (h / 1000) * {parents} / 1000000 * 7919 % {parents}"
            if column not in (*self.keys(table), "tenant", "name", "body", "letter"):
                often = self.rng.choice(["NULL", *[{"INTEGER": "7", "TEXT": "''"}.get(type, "NULL")] * 2])
                percent, often = self.often.setdefault(column, (self.rng.choice([0, 0, 0, 33, 33, 99]), often))
                value = f"CASE WHEN h % 100 < {percent} THEN {often} ELSE {value} END" if percent else value
            if parents and "tenant" in self.tables[table]:
                value = f"({value}) / 20 * 20 + i % 20"  # a row of the same tenant
            if column not in COLUMNS:
                value = KEYS[self.key_type].format(f"({value})")
            value = value.replace("ROWS", str(self.sizes[table]))
            values[column] = re.sub(r"\bh\b", f"(i * {prime} % 1000003)", value)
        for column, parent in self.parents[table].items():  # an item belongs to the client of its bill
            for other in {*self.parents[parent]} & {*self.parents[table]} - {*self.keys(table), column}:
                values[other] = f"(SELECT p.{other} FROM {parent} p WHERE p.id = {values[column]})"
        numbers = "WITH RECURSIVE r (i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM r WHERE i < 999)"
        numbers += ", n (i) AS (SELECT x.i * 1000 + y.i FROM r x, r y)"
        rows = f"{numbers} SELECT {', '.join(values.values())} FROM n WHERE i < {self.sizes[table]}"
        return f"INSERT INTO {table} ({', '.join(self.filled(table))}) {rows} ON CONFLICT DO NOTHING"

    def make_views(self, table, columns):
        """Each can stand for its table, and has more columns or fewer rows."""
        main, text, more = table[0], f"{table} {table[0]}", []
        own, joins = [f"{main}.{column} AS {column}" for column in columns], [Join("JOIN", text, main, "")]
        for column, parent in self.parents[table].items():
            if parent != table and "name" in self.tables[parent]:
                name, how = f"{column}_row", self.rng.choice(["JOIN", "JOIN", "LEFT JOIN"])
                more.append(f"{name}.name AS {column}_name")
                joins.append(Join(how, f"{parent} {name}", name, f"{name}.id = {main}.{column}"))
        listed, ties = self.write_joins(joins)
        views = {f"{table}_list": (own + more, listed + " WHERE " * bool(ties) + " AND ".join(ties))} if more else {}
        for _, child, key in self.children(table)[:1]:
            sums = f"(SELECT {key}, COUNT(*) AS total FROM {child} GROUP BY {key}) sums"
            name, value, source = self.rng.choice([
                ("amount", f"COUNT(o.{key})", f"{text} LEFT JOIN {child} o ON o.{key} = {main}.id GROUP BY {main}.id"),
                ("amount", "COALESCE(total, 0)", f"{text} LEFT JOIN {sums} ON sums.{key} = {main}.id"),
                (*self.detail(Source(main, table, columns)), text),
            ])  # fmt: skip
            views[f"{table}_sums"] = [*own, f"{value} AS {child}_{name}"], source
        for habit in self.habits(columns):
            views[f"{table}_{kind_of(habit)}"] = columns, f"{table} WHERE {habit}"
        views[f"{table}_some"] = columns, f"{text} WHERE {self.condition([Source(main, table, columns)])}"
        for name, (items, source) in views.items():
            query, names = f"SELECT {', '.join(items)} FROM {source}", [item.split()[-1] for item in items]
            self.views[table] += [(name, names)] * 2 + [(f"({query})", names)] * (" JOIN " in source)
            yield f"CREATE VIEW {name} AS {query}"

    def source(self, table):
        """The table or a view of it, as it stands in FROM. The query of a view that joins may stand there itself."""
        self.aliases += 1
        alias = f"{table[0]}{self.aliases}"
        name, columns = self.rng.choice([(table, self.tables[table])] * 6 + self.views[table])
        return f"{name} {alias}", Source(alias, table, columns)

    def tie(self, source, link):
        """Another table with the rows that belong to one of the source."""
        text, inner = self.source(link.other)
        return text, inner, f"{inner.name}.{link.key}", f"{source.name}.{link.column}"

    def about(self, source, link):
        """For a subquery about each row of the source: what stands in FROM, the scope, and what WHERE says. What the
        rows belong to may be joined, and also what the row around them belongs to."""
        rng, (text, inner, *pair) = self.rng, self.tie(source, link)
        known, scope, ties = rng.choice([inner, inner, source]), [inner], [self.equal(*pair)]
        parents = [Link(column, other, "id") for column, other in self.parents[known.table].items()]
        if parents and rng.random() < 0.5:
            more, other, *pair = self.tie(known, rng.choice(parents))
            tie = self.equal(*pair)
            text, ties = rng.choice([(f"{text} JOIN {more} ON {tie}", ties), (f"{text}, {more}", [*ties, tie])])
            scope.append(other)
        if rng.random() < 0.5:
            ties.append(self.condition([*scope, source], 0))
        return text, scope, ties

    def detail(self, source):
        """What a list tells of the rows that belong to each row: how many there are, the greatest value, or something
        of the newest one or of what that belongs to, as the name of its state. Gives a name for it, too."""
        rng, (text, scope, ties) = self.rng, self.about(source, self.rng.choice(self.links(source.table)))
        newest = ", ".join(f"{scope[0].name}.{key} DESC" for key in self.keys(scope[0].table))
        column = rng.choice([column for column in scope[-1].columns if column not in ("body", "letter", "data")])
        value = f"{scope[-1].name}.{column}"
        name, what, end = rng.choice([
            ("amount", "COUNT(*)", ""), (column, f"MAX({value})", ""), (column, value, f" ORDER BY {newest} LIMIT 1")
        ])  # fmt: skip
        return name, f"(SELECT {what} FROM {text} WHERE {' AND '.join(ties)}{end})"

    def equal(self, left, right):
        """That both are the same, in any words. Of two references to one table, either may be meant."""
        others = EQUALITIES + COMPUTED.get(self.type_of(left), [])
        forms = [f"{left} = {right}"] * 60 + [form.format(left, right) for form in others]
        for one, other in (left, right), (right, left):
            name, _, column = other.rpartition(".")
            if column in self.twins:
                twin = f"{name}.{self.twins[column]}"
                forms += [f"{one} IN ({other}, {twin})", f"({one} = {other} OR {one} = {twin})"] * 9
                forms += [f"{one} = COALESCE({other}, {twin})"]
        return self.rng.choice(forms)

    def join(self, table, most):
        """The table with others that belong to it, and what WHERE has to say of them."""
        rng, (text, source) = self.rng, self.source(table)
        scope, used, joins = [source], set(), [Join("JOIN", text, source.name, "")]
        for _ in range(rng.randint(0, most)):
            known = rng.choice(scope)
            links = rng.choice([self.links] * 5 + [self.siblings])(known.table)
            if links := [link for link in links if (known.name, link.column) not in used]:
                link = rng.choice(links)
                text, source, *first = self.tie(known, link)
                used |= {(known.name, link.column), (source.name, link.key)}
                more = [pair for other in scope for pair in self.more_links(source, other) if pair != first]
                pairs = [first] + [pair for pair in more if rng.random() < 0.3]
                more = [self.condition([source, known], 0)] if rng.random() < 0.15 else []
                tie = " AND ".join([*(self.equal(*pair) for pair in pairs), *more])
                joins.append(Join(rng.choice(["JOIN", "JOIN", "LEFT JOIN"]), text, source.name, tie))
                scope.append(source)
        text, ties = self.write_joins(joins)
        return text, scope, ties

    def write_joins(self, joins):
        """What stands in FROM, and what is left for WHERE. Half stand in the order in which keys lead on, each with
        what ties it. The others stand in any order, and what ties them at any ON that may hold it, or in WHERE."""
        rng, text, waiting, share = self.rng, "", [*joins], 1
        cross, ties = rng.choice([", ", " CROSS JOIN "]), [join.tie for join in joins[1:] if join.how == "JOIN"]
        if rng.random() < 0.5:
            waiting, share = rng.sample(joins, len(joins)), rng.choice([0, 0.5, 1])
        while waiting:
            join = next(join for join in waiting if not any(waits_for(join, other) for other in waiting))
            waiting.remove(join)
            absent, ready = {other.name for other in waiting}, [join.tie]
            if join.how == "JOIN":
                ready = [tie for tie in ties if not sources_of(tie) & absent and rng.random() < share]
                ties = [tie for tie in ties if tie not in ready]
            text += f" {join.how} {join.text} ON {' AND '.join(ready)}" if ready else f"{cross}{join.text}"
        return text.removeprefix(cross), ties

    def more_links(self, source, other):
        """What joined rows may have in common beside their key, as the tenant."""
        links = [(link.column, link.key) for link in self.links(source.table) if link.other == other.table]
        links += [(column, column) for column in ("kind", "tenant") if column in {*source.columns} & {*other.columns}]
        return [[f"{source.name}.{column}", f"{other.name}.{key}"] for column, key in links]

    def value(self, name):
        """One that the column, or what is worked out of it, may have."""
        number, kind = self.rng.choice([1, 7, self.rng.randrange(200), self.rng.randrange(20_000)]), kind_of(name)
        if clock := CLOCK.get(self.type_of(name)):
            if self.rng.random() < 0.3:
                return re.sub(rf"[\w.]*\b{kind}\b", self.rng.choice(clock), name)
            year, month, day = YEAR + number % 6, f"{1 + number % 12:02}", f"{1 + number % 28:02}"
            forms = {"YEAR": f"{year}", "%Y-%m": f"'{year}-{month}'", "'month'": f"'{year}-{month}-01'"}
            return next((value for word, value in forms.items() if word in name), f"'{year}-{month}-{day}'")
        if kind not in COLUMNS:
            return f"'id {number * 7919 % 1000003}'" if self.key_type == "TEXT" else str(number)
        number %= {"city": 50, "kind": 8, "amount": 12, "price": 5000, "state": 5, "tenant": 7}.get(kind, 20_000)
        return self.rng.choice([f"'{kind} {number}'"] * 9 + ["''"]) if self.type_of(name) == "TEXT" else str(number)

    def comparison(self, column, scope):
        """With another column, or of what is worked out of both in the same way. Nothing if there is none."""
        rng, type = self.rng, self.type_of(column)
        others = [f"{source.name}.{name}" for source in scope for name in source.columns if kind_of(name) in COLUMNS]
        others = [other for other in others if other != column and self.type_of(other) == type]
        if type in ("TEXT", "JSONB"):
            others = [other for other in others if kind_of(other) == kind_of(column)]
        if kind_of(column) not in COLUMNS or not others:
            return ""
        other, last, number = rng.choice(others), rng.choice(others), rng.choice([1, 7, 30])
        left, right, end = map(rng.choice(READINGS.get(kind_of(column), ["{}"])).format, (column, other, last))
        forms = [self.equal(left, right), f"{left} > {right}", f"{left} BETWEEN {right} AND {end}"]
        if type in ("INTEGER", "DATE"):
            forms += [f"{column} - {other} > {number}", f"{column} = {other} + {number}"]
        return rng.choice(forms)

    def search(self, source):
        """Asks for rows that belong to one of the source, or whether there is one of each kind."""
        rng, negation = self.rng, self.rng.choice(["", "", "NOT "])
        link = rng.choice(self.links(source.table))
        text, (inner, *_), ties = self.about(source, link)
        where, more = " AND ".join(ties), " WHERE " * bool(ties[1:]) + " AND ".join(ties[1:])
        column = rng.choice([name for name in inner.columns if name in ("kind", "tenant", "day")] or [link.key])
        groups = f"(SELECT {column} FROM {link.other} GROUP BY {column}) one"
        exists = f"{negation}EXISTS (SELECT 1 FROM {text} WHERE {where})"
        forms = [exists] * 4 + [f"(SELECT COUNT(*) FROM {text} WHERE {where}) > {rng.choice([0, 2, 5])}"] * 3
        forms += [f"{source.name}.{link.column} {negation}IN (SELECT {inner.name}.{link.key} FROM {text}{more})"] * 4
        forms += [f"{negation}EXISTS (SELECT 1 FROM {groups} WHERE {rng.choice(['', 'NOT '])}EXISTS"
                  f" (SELECT 1 FROM {text} WHERE {where} AND {inner.name}.{column} = one.{column}))"]  # fmt: skip
        return rng.choice(forms)

    def condition(self, scope, depth=1):
        """About one of the first two sources, and perhaps others."""
        rng, source = self.rng, self.rng.choice(scope[:2])
        column = rng.choice(source.columns)
        name = self.read(f"{source.name}.{column}")
        value, other = self.value(name), self.value(name)
        negation, form = rng.choice(["", "", "NOT "]), rng.random() if depth else 1
        if form < 0.35:
            return self.search(source)
        if form < 0.45:
            last = f"{source.name}.{self.keys(source.table)[0]} < {self.value('id')}"
            next_page = f"({name} < {value} OR ({name} = {value} AND {last}))"
            return rng.choice([f"({self.condition(scope, 0)} OR {self.condition(scope, 0)})", next_page])
        if column == "body":
            return f"{name} @@ 'w{rng.randrange(rng.choice([9, 101, 1009, 9001]))}'"
        if rng.random() < 0.3 and (comparison := self.comparison(f"{source.name}.{column}", scope)):
            return comparison
        forms = [self.equal(name, value)] * 3 + [f"{name} IN ({value}, {other})", f"{name} BETWEEN {value} AND {other}"]
        forms += [f"{name} >= {value}", f"{name} < {value}", f"COALESCE({name}, {value}) = {value}"]
        forms += [f"CASE WHEN {name} > {value} THEN {other} ELSE {name} END = {other}"]
        if self.type_of(name) == "TEXT":
            forms += [f"{name} LIKE {value[:-1]}%'", f"{name} LIKE '%{value[1:-1][-3:]}%'"] * 2
        forms += [f"{name} IS {negation}NULL"] * 5 * (column in ("closed", "due", "memo"))
        return rng.choice([f"{negation}{name}"] * 3 + [f"{name} = FALSE"] if self.type_of(name) == "BOOLEAN" else forms)

    def usual(self, source):
        """What is asked of such rows again and again, as of those that somebody follows. At times nothing."""
        texts = self.habits(source.columns, f"{source.name}.")
        if "id" not in source.columns:
            texts += [f"{source.name}.{key} = {self.value(key)}" for key in self.keys(source.table)]
        return self.rng.sample(texts, 1) if texts and self.rng.random() < 0.3 else []

    def where(self, scope, conditions=()):
        chosen = [self.condition(scope) for _ in range(self.rng.choice([0, 0, 1, 1, 2]))]
        if self.rng.random() < 0.2:  # a search in two tables
            chosen = [f"({' OR '.join(chosen)})"] * bool(chosen)
        chosen = [*conditions, *(text for source in scope for text in self.usual(source)), *chosen]
        return " WHERE " * bool(chosen) + " AND ".join(chosen)

    def item(self, source):
        """A column or something that is computed, and the name by which ORDER BY may call it."""
        rng, column = self.rng, self.rng.choice(source.columns)
        name = self.read(f"{source.name}.{column}")
        if rng.random() < 0.15:
            return "total", f"{self.detail(source)[1]} AS total"
        computed = {"INTEGER": f"{name} * 2", "TEXT": f"UPPER({name})"}.get(self.type_of(name), name)
        return column, f"{rng.choice([name] * 4 + [computed])} AS {column}"

    def page(self, table):
        """The first or a later page of a list or of a search, or at times all of it, or how many there are."""
        rng, (text, scope, conditions) = self.rng, self.join(table, 3)
        items = dict(self.item(rng.choice(scope)) for _ in range(rng.randint(1, 4)))
        main, way, is_certain = rng.choice(scope), rng.choice(["", " DESC", " DESC"]), rng.random() < 0.5
        column = self.read(f"{main.name}.{rng.choice([*main.columns, *self.keys(main.table)])}")
        newest = [f"{main.name}.{name}" for name in ("day", "due", "id") if name in main.columns]
        order = rng.choice([column] * 4 + newest[:1] * 3 + [*items])
        if "body" in scope[0].columns and rng.random() < 0.2:
            column, word, way, is_certain = f"{scope[0].name}.body", f"'w{rng.randrange(999)}'", " DESC", False
            order = f"TS_RANK(TO_TSVECTOR({column}), TO_TSQUERY({word}))"
            conditions = [f"{column} @@ {word}", *conditions]
        if rng.random() < 0.2:  # what belongs to somebody, who may have little or nothing
            owner = f"{scope[-1].name}.{rng.choice([*self.keys(scope[-1].table), *self.parents[scope[-1].table]])}"
            conditions = [*conditions, f"{owner} = {self.value(owner)}"]
        keys = [f"{source.name}.{key}" for source in scope for key in self.keys(source.table)]
        order += way + "".join(f", {key}{way}" for key in keys if is_certain and key != order)
        limit = rng.choice(["10", "20", "20", "50", "20 OFFSET 20", "20 OFFSET 400"])
        query = f"SELECT {', '.join(items.values())} FROM {text}{self.where(scope, conditions)}"
        if rng.random() < 0.2 and "TS_RANK" not in order:
            return rng.choice([(query, False), (f"SELECT COUNT(*) FROM ({query}) q", True)])
        return f"{query} ORDER BY {order} LIMIT {limit}", is_certain

    def groups(self, table):
        rng, (text, scope, conditions) = self.rng, self.join(table, 2)
        key, other = (self.read(f"{its.name}.{rng.choice(its.columns)}") for its in (rng.choice(scope), scope[-1]))
        what = rng.choice(["COUNT(*)", "COUNT(*)", f"MAX({other})", f"COUNT(DISTINCT {other})"])
        text, having = text + self.where(scope, conditions), rng.choice(["", "", " HAVING COUNT(*) > 5"])
        order = rng.choice([key, f"{key} DESC", f"total DESC, {key}"])
        return rng.choice([
            f"SELECT {what} FROM {text}",
            f"SELECT DISTINCT {key} FROM {text} ORDER BY {key} LIMIT 20",
            f"SELECT {key}, {what} AS total FROM {text} GROUP BY {key}{having} ORDER BY {order} LIMIT 20",
            f"SELECT {key}, {what} AS total FROM {text} GROUP BY {key}{having} ORDER BY {order} LIMIT 20",
        ]), True  # fmt: skip

    def alike(self, table, group):
        """Parents and other rows that only a computed value ties, with children of the ones like the others."""
        others = [name for name in self.tables if "id" in self.tables[name]]
        parent, other = self.parents[table][group], self.rng.choice(others)
        key = self.rng.choice([key for key in ("id", "name") if key in {*self.tables[parent]} & {*self.tables[other]}])
        tie = self.rng.choice(COMPUTED[self.type_of(key)]).format(f"p.{key}", f"b.{key}")
        common = {*self.tables[table]} & {*self.tables[other]} & {"tenant", "kind"}
        same = "".join(f" AND a.{column} = b.{column}" for column in sorted(common))
        return f"SELECT COUNT(*) FROM {other} b JOIN {parent} p ON {tie} JOIN {table} a ON a.{group} = p.id{same}"

    def neighbours(self, table):
        """The newest of each group or until a day, pairs in one table, running sums, and lists of two tables."""
        rng, columns = self.rng, self.tables[table]
        if "id" not in columns or not self.parents[table]:
            return self.page(table)
        group, by = rng.choice([*self.parents[table]]), "day" if "day" in columns else "id"
        parent = self.parents[table][group]
        one = Source("a", table, columns)
        mine = rng.choice([f"a.{group} = {self.value(group)}", self.condition([one])])
        a, same, end = f"FROM {table} a", f"b.{group} = a.{group}", f" ORDER BY a.{by} DESC, a.id DESC LIMIT 20"
        also, window = rng.choice(["", f" AND {mine}"]), f"PARTITION BY {group} ORDER BY {by} DESC, id DESC"
        other = rng.choice([name for name in self.tables if {"id", by} <= {*self.tables[name]}])
        both = f"SELECT id, {by} AS x FROM {table} UNION ALL SELECT id, {by} FROM {other}"
        later = rng.choice([f"b.{by} > a.{by}", f"(b.{by} > a.{by} OR b.{by} = a.{by} AND b.id > a.id)"])
        near = rng.choice([f"b.{by} = a.{by} AND b.id > a.id", self.condition([Source("b", table, columns), one], 0)])
        # As the rate of a currency on the day of each booking.
        links = [link for link in self.siblings(table) if link.column == group and by in self.tables[link.other]]
        link = rng.choice(links)
        last = f"SELECT MAX(c.{by}) FROM {link.other} c WHERE c.{link.key} = a.{group} AND c.{by} <= a.{by}"
        newest = f"a.id = (SELECT b.id FROM {table} b WHERE b.{group} = {{}} ORDER BY b.{by} DESC, b.id DESC LIMIT 1)"
        return rng.choice([
            f"SELECT a.id {a} WHERE {newest.format(f'a.{group}')}{also}{end}",
            f"SELECT p.id, a.id FROM {parent} p, {table} a WHERE {newest.format('p.id')}{also}{end}",
            f"SELECT a.id {a} WHERE a.{by} = (SELECT MAX(b.{by}) FROM {table} b WHERE {same}){also}{end}",
            f"SELECT a.id {a} WHERE a.id IN (SELECT MAX(id) FROM {table} GROUP BY {group}){also}{end}",
            f"SELECT a.id {a} WHERE NOT EXISTS (SELECT 1 FROM {table} b WHERE {same} AND {later}){also}{end}",
            f"SELECT a.id {a} LEFT JOIN {table} b ON {same} AND {later} WHERE b.id IS NULL{also}{end}",
            f"SELECT a.id, b.{by} {a} JOIN {link.other} b ON b.{link.key} = a.{group}"
            f" WHERE b.{by} = ({last}){also}{end}",
            f"SELECT a.id {a} JOIN (SELECT {group}, MAX({by}) AS x FROM {table} GROUP BY {group}) b"
            f" ON {same} AND b.x = a.{by} WHERE {mine}{end}",
            f"SELECT id FROM (SELECT id, ROW_NUMBER() OVER ({window}) AS n FROM {table}) a WHERE n = 1"
            " ORDER BY id LIMIT 20",
            f"SELECT a.id, b.id {a} JOIN {table} b ON {same} AND {near} WHERE {mine} ORDER BY a.id, b.id LIMIT 20",
            f"SELECT a.id, COUNT(*) OVER (ORDER BY a.{by}, a.id) {a} WHERE {mine}{end}",
            f"SELECT a.id, LAG(a.{by}) OVER (PARTITION BY a.{group} ORDER BY a.id) {a} WHERE {mine}{end}",
            self.alike(table, group),
            f"SELECT * FROM ({both}) q ORDER BY x DESC, id DESC LIMIT 20",
            f"SELECT * FROM ({both}) q WHERE x < {self.value(by)} ORDER BY x, id LIMIT 20",
        ]), True  # fmt: skip

    def change(self, table):
        """An UPDATE, DELETE or INSERT of one row or of many."""
        rng, keys, children = self.rng, self.keys(table), self.children(table)
        one = " AND ".join(f"{table}.{key} = {self.value(key)}" for key in keys)
        where = f"WHERE {rng.choice([one, self.condition([Source(table, table, self.tables[table])])])}"
        if keys == ["id"] and (waiting := self.habits(self.tables[table])) and rng.random() < 0.2:
            where = f"WHERE id = (SELECT id FROM {table} WHERE {rng.choice(waiting)} ORDER BY id LIMIT 1)"
        names = [name for name in self.filled(table) if name not in ("body", "letter", "data")]
        forms = [f"DELETE FROM {table} {where}"]
        for name in [name for name in names if name not in keys and name != "name"]:
            value = {"BOOLEAN": "TRUE", "INTEGER": f"{name} + 1"}.get(self.type_of(name), self.value(name))
            if children and name not in self.parents[table] and self.type_of(name) == "INTEGER":
                _, child, key = rng.choice(children)
                value = f"(SELECT COUNT(*) FROM {child} c WHERE c.{key} = {table}.id)"
            forms.append(f"UPDATE {table} SET {name} = {value} {where}")
            if keys == ["id"]:
                rows = f"{', '.join(names)} FROM {table} {where}"
                forms.append(f"INSERT INTO {table} ({', '.join(names)}) SELECT {rows}"
                             f" ON CONFLICT (id) DO UPDATE SET {name} = excluded.{name}")  # fmt: skip
        if keys == ["id"]:
            new = {"id": "id + 1000000" if self.key_type == "INTEGER" else "id || 'x'", "name": "name || 'x'"}
            rows = f"SELECT {', '.join(new.get(name, name) for name in names)} FROM {table}"
            first = f"WHERE id < {self.value('id')}"
            forms += [f"INSERT INTO {table} ({', '.join(names)}) {rows} {end}" for end in (where, first)]
        return rng.choice(forms), False

    def statement(self):
        self.aliases, table = 0, self.rng.choice([*self.tables, *list(self.tables)[-2:]])
        forms = [self.page] * 5 + [self.groups, self.groups, self.neighbours, self.neighbours, self.change]
        return self.rng.choice(forms)(table)
