/** Where a word of SQL is typed, and what fits there. */
export interface SqlCompletionContext {
  /**
   * Follows from the last keyword before the word being typed; "none" if there is no keyword yet.
   */
  readonly kind: "table" | "column" | "none";
  /** What has been typed of the name. */
  readonly prefix: string;
  /** Whose columns fit; empty for those of all tables. */
  readonly tableHint: string;
  /**
   * In order of appearance and with repeats, without a schema name: "sales.orders" is listed as
   * "orders". Tables after the caret are included.
   */
  readonly referencedTables: readonly string[];
}

const TABLE_KEYWORDS = new Set(["FROM", "JOIN", "INTO", "UPDATE", "TABLE", "TRUNCATE"]);
const COLUMN_KEYWORDS = new Set(
  (
    "SELECT DISTINCT WHERE AND OR NOT ON USING BY HAVING SET WHEN THEN ELSE CASE BETWEEN LIKE IN IS AS ASC DESC " +
    "LEFT RIGHT INNER OUTER FULL CROSS NATURAL LATERAL GROUP ORDER LIMIT OFFSET FETCH FOR UNION INTERSECT EXCEPT " +
    "MINUS VALUES RETURNING WINDOW QUALIFY TABLESAMPLE PIVOT UNPIVOT START CONNECT WITH END"
  ).split(" "),
);
const isKeyword = (word: string) =>
  TABLE_KEYWORDS.has(word.toUpperCase()) || COLUMN_KEYWORDS.has(word.toUpperCase());

/** Comments, texts and references to variables become blanks, so that offsets stay. */
const withoutLiterals = (query: string) =>
  query.replace(/--[^\n]*|\/\*[\s\S]*?(?:\*\/|$)|'(?:[^']|'')*(?:'|$)|\{\{[^{}]*\}\}/g, (found) =>
    " ".repeat(found.length),
  );

const TYPED_IDENTIFIER = /(?:^|[^A-Za-z0-9_])([A-Za-z_][A-Za-z0-9_]*(?:\.[A-Za-z0-9_]*)?)$/;
const TABLE_REFERENCE =
  /\b(?:FROM|JOIN)\s+([A-Za-z_][A-Za-z0-9_]*(?:\.[A-Za-z_][A-Za-z0-9_]*)?)(?:\s+(?:(AS)\s+)?([A-Za-z_][A-Za-z0-9_]*))?/gi;

export function collectSqlTableReferences(query: string) {
  const tables: string[] = [];
  const aliases = new Map<string, string>();
  const text = withoutLiterals(query);
  // The pattern is global and shared, so it carries its position from one exec to the next. Each
  // scan has to start at 0.
  TABLE_REFERENCE.lastIndex = 0;
  for (let found = TABLE_REFERENCE.exec(text); found; found = TABLE_REFERENCE.exec(text)) {
    const [whole, name = "", , alias] = found;
    const table = name.split(".").at(-1) ?? name;
    tables.push(table);
    if (alias === undefined) continue;
    // In "FROM orders JOIN items" the word JOIN is first matched as an alias of orders. Going back
    // to where that word starts lets the next match begin with it; otherwise items would be
    // missed.
    if (isKeyword(alias)) TABLE_REFERENCE.lastIndex = found.index + whole.length - alias.length;
    else aliases.set(alias.toLowerCase(), table);
  }
  return { tables, aliases };
}

export function sqlCompletionContext(query: string, caret: number): SqlCompletionContext {
  // A negative caret counts as 0, because slice would otherwise count from the end. Cutting first
  // means that a text still open at the caret is blanked up to it, so nothing in it counts as
  // typed.
  const before = withoutLiterals(query.slice(0, Math.max(0, caret)));
  const typed = TYPED_IDENTIFIER.exec(before)?.[1] ?? "";
  // The unfinished word is left out, so a keyword takes effect only once something follows it:
  // right after "SELECT a FROM" the kind is still "column", and after a further space it is
  // "table".
  const words = before.slice(0, before.length - typed.length).match(/[A-Za-z_][A-Za-z0-9_]*/g) ?? [];
  const keyword = words.findLast(isKeyword)?.toUpperCase() ?? "";
  const kind = TABLE_KEYWORDS.has(keyword) ? "table" : COLUMN_KEYWORDS.has(keyword) ? "column" : "none";
  // The whole query is read here, since tables usually stand after the columns. With the caret
  // behind "o." in "SELECT o. FROM orders o", the hint is "orders" and the prefix is empty.
  const { tables, aliases } = collectSqlTableReferences(query);
  const dot = typed.lastIndexOf(".");
  const qualifier = dot < 0 ? "" : typed.slice(0, dot);
  // A table joined to itself still counts as one.
  const only = kind === "column" && new Set(tables).size === 1 ? (tables[0] ?? "") : "";
  return {
    kind,
    prefix: typed.slice(dot + 1),
    tableHint: qualifier ? (aliases.get(qualifier.toLowerCase()) ?? qualifier) : only,
    referencedTables: tables,
  };
}
