/*
 * Suggests tables and columns while a SQL query is typed, and lays out the settings of the
 * connection beside it. The panel loads the tables through the catalogue and hands them to
 * `completeSql` in a callback on the query field. `completeSql` works from the text, the caret and
 * the tables alone, so it can be called without React.
 */
import { sqlCompletionContext } from "@corvane/client-sdk/orchestrations/variables/sqlCompletion.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useCallback, useDeferredValue } from "react";
import type { DatabaseTable } from "../catalogue.ts";
import { useInspector } from "../context.ts";
import { CHOICES } from "../fields/ResourceField.tsx";
import { Setting } from "../fields/Setting.tsx";
import type { Completions } from "../text/CompletionList.tsx";

/** Tables and columns that fit at the caret. */
export function completeSql(
  query: string,
  caret: number,
  tables: readonly DatabaseTable[],
): Completions | undefined {
  const { kind, prefix, tableHint, referencedTables } = sqlCompletionContext(query, caret);
  // A hint wins over `kind`: with one, the columns of that table are offered even where `kind` is
  // "none" or "table".
  const isHinted = tableHint !== "";
  if (kind === "none" && !isHinted) return undefined;
  const known = (name: string) => tables.find((table) => table.name.toLowerCase() === name.toLowerCase());
  // A table that the query names twice would otherwise list its columns twice.
  const sources = isHinted ? [tableHint] : [...new Set(referencedTables)];
  const items =
    kind === "table" && !isHinted
      ? tables.map(({ name }) => ({ label: name }))
      : sources.flatMap((name) =>
          (known(name)?.columns ?? []).map((column) => ({ label: column, detail: name })),
        );
  const typed = prefix.toLowerCase();
  // After a hint the columns are listed at once; without one, suggestions wait for a first
  // character.
  if (typed === "" && !isHinted) return undefined;
  // For the prefix "us", "users" and "USER_ID" stay, while "us" itself goes because nothing is
  // left to complete.
  const fitting = items.filter(
    ({ label }) => label.toLowerCase().startsWith(typed) && label.toLowerCase() !== typed,
  );
  return { prefix, items: fitting };
}

/**
 * These values become part of the query key below. The password isn't among them, so it stays out
 * of the key, and changing it alone doesn't make a new one.
 */
const CONNECTION = ["engine", "host", "port", "database", "username", "connection_uri"];

export function SqlPanel() {
  const { node, values, catalogue } = useInspector();
  // Not at every key that is typed into the address.
  const connection = useDeferredValue(JSON.stringify(CONNECTION.map((field) => values[field])));
  const { loadTables } = catalogue;
  const { data: tables } = useQuery({
    key: [CHOICES, catalogue.scope, "tables", node.id, connection],
    load: async () => (await loadTables?.(node.config)) ?? [],
    enabled: loadTables !== undefined,
    staleMs: 300_000,
  });
  // The callback stays the same until other tables arrive; before the first answer it completes
  // from an empty list.
  const complete = useCallback(
    (text: string, caret: number) => completeSql(text, caret, tables ?? []),
    [tables],
  );
  // With "jdbc" the separate connection fields are hidden and `connection_uri` stays; their stored
  // values aren't cleared here.
  const isJdbc = values["engine"] === "jdbc";
  return (
    <>
      <Setting multiline field="query" className="min-h-32 font-mono text-sm" complete={complete} />
      <Setting field="engine" />
      {!isJdbc && (
        <>
          <div className="grid grid-cols-[1fr_6rem] gap-x-2">
            <Setting isPlain field="host" />
            <Setting field="port" />
          </div>
          <Setting isPlain field="database" />
          <div className="grid grid-cols-2 gap-x-2">
            <Setting isPlain field="username" />
            <Setting isPlain field="password" />
          </div>
        </>
      )}
      <Setting field="connection_uri" />
    </>
  );
}
