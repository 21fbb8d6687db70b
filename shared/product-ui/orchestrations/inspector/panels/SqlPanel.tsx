/*
 * Draws the settings of a database query and suggests tables and columns while the query is typed.
 * The connection is either a saved variable, kept as a reference in connection_uri, or the node's
 * own settings, which are hidden while such a reference stands there. The connection also decides
 * which tables are loaded, and these feed the suggestions.
 */
import {
  readDatabaseVariableDescriptor,
  referencedVariable,
  variableReference,
} from "@corvane/client-sdk/orchestrations/governance/variables.ts";
import { sqlCompletionContext } from "@corvane/client-sdk/orchestrations/variables/sqlCompletion.ts";
import { useCallback, useDeferredValue } from "react";
import { Field } from "../../../components/forms/Field.tsx";
import { Select } from "../../../components/forms/Select.tsx";
import { useQuery } from "../../../data/useQuery.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { CHOICES, type DatabaseTable } from "../catalogue.ts";
import { useInspector } from "../context.ts";
import { Setting } from "../fields/Setting.tsx";
import type { Completions } from "../text/CompletionList.tsx";

/** Tables and columns that fit at the caret. */
export function completeSql(
  query: string,
  caret: number,
  tables: readonly DatabaseTable[],
): Completions | undefined {
  const { kind, prefix, tableHint, referencedTables } = sqlCompletionContext(query, caret);
  // A hint names one table and outranks the kind: its columns are offered even where a table name
  // would fit.
  const isHinted = tableHint !== "";
  if (kind === "none" && !isHinted) return undefined;
  const known = (name: string) => tables.find((table) => table.name.toLowerCase() === name.toLowerCase());
  // A table that the query mentions twice under one spelling gives its columns once.
  const sources = isHinted ? [tableHint] : [...new Set(referencedTables)];
  // Tables that are not known add nothing. With orders having id and total, the hint "orders"
  // gives both columns, each with "orders" as its detail.
  const items =
    kind === "table" && !isHinted
      ? tables.map(({ name }) => ({ label: name }))
      : sources.flatMap((name) =>
          (known(name)?.columns ?? []).map((column) => ({ label: column, detail: name })),
        );
  const typed = prefix.toLowerCase();
  // Without a hint, nothing is suggested until a letter is typed; with one, the empty prefix lets
  // all columns of the table through.
  if (typed === "" && !isHinted) return undefined;
  // A name that is already typed in full is left out: "to" offers total, "total" no longer does.
  const fitting = items.filter(
    ({ label }) => label.toLowerCase().startsWith(typed) && label.toLowerCase() !== typed,
  );
  return { prefix, items: fitting };
}

/**
 * The values that tell one connection from another. They are joined into one JSON string, since a
 * new array at each render would never equal the last one.
 */
const CONNECTION = ["engine", "host", "port", "database", "username", "connection_uri"];

/** A connection that the workspace has saved, or one of the node's own. */
function SavedConnection({ chosen }: { readonly chosen: string | undefined }) {
  const t = useTranslate();
  const { set, disabled, catalogue } = useInspector();
  const { loadVariables } = catalogue;
  const { data: saved = [] } = useQuery({
    key: [CHOICES, catalogue.scope, "connections"],
    load: async () => (await loadVariables?.())?.filter(readDatabaseVariableDescriptor) ?? [],
    enabled: loadVariables !== undefined,
  });
  // The chosen name is added even if it is not among the saved ones, as while they load, so that
  // the select can still show it. The Set keeps it from appearing twice.
  const names = new Set([...saved.map(({ name }) => name), ...(chosen ? [chosen] : [])]);
  if (names.size === 0) return undefined;
  return (
    <Field label={t("orchestration.variables.saved")}>
      <Select
        disabled={disabled}
        value={chosen ?? ""}
        onValueChange={(name) => set("connection_uri", name && variableReference(name))}
        choices={[
          { value: "", label: t("orchestration.variables.ownConnection") },
          ...Array.from(names, (name) => ({ value: name, label: name })),
        ]}
      />
    </Field>
  );
}

export function SqlPanel() {
  const { node, values, catalogue } = useInspector();
  // Not at every key that is typed into the address.
  const connection = useDeferredValue(JSON.stringify(CONNECTION.map((field) => values[field])));
  const { loadTables } = catalogue;
  const { data: tables } = useQuery({
    key: [CHOICES, catalogue.scope, "tables", node.id, connection],
    // Takes the node's whole configuration, while the key above holds just the connection, so
    // typing in the query does not load the tables again.
    load: async () => (await loadTables?.(node.config)) ?? [],
    enabled: loadTables !== undefined,
    staleMs: 300_000,
  });
  // Keeps the same function until other tables arrive.
  const complete = useCallback(
    (text: string, caret: number) => completeSql(text, caret, tables ?? []),
    [tables],
  );
  const isJdbc = values["engine"] === "jdbc";
  // The empty choice of the select writes an empty connection_uri, which brings the node's own
  // settings back. Of these, jdbc needs only the engine and the address.
  const saved = referencedVariable(values["connection_uri"]);
  return (
    <>
      <Setting multiline field="query" className="min-h-32 font-mono text-sm" complete={complete} />
      <SavedConnection chosen={saved} />
      {!saved && <Setting field="engine" />}
      {!saved && !isJdbc && (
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
      {!saved && <Setting field="connection_uri" />}
    </>
  );
}
