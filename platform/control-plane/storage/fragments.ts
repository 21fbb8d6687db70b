import type { SQLInputValue, SQLOutputValue } from "node:sqlite";
import type { ControlPlane } from "../module.ts";

export type Row = Readonly<Record<string, SQLOutputValue>>;

/** A piece of SQL with its bound values, for statements that are assembled from parts. */
export class Fragment {
  /** One more than there are values. */
  readonly strings: readonly string[];
  readonly values: readonly SQLInputValue[];

  constructor(strings: readonly string[], values: readonly SQLInputValue[] = []) {
    this.strings = strings;
    this.values = values;
  }
}

/** Values are bound and fragments are inlined: fragment`SELECT * FROM notes WHERE ${condition} AND id = ${id}`. */
export function fragment(
  texts: readonly string[],
  ...parts: readonly (SQLInputValue | Fragment)[]
): Fragment {
  const strings = [texts[0] ?? ""];
  const values: SQLInputValue[] = [];
  parts.forEach((part, index) => {
    const inner = part instanceof Fragment ? part : new Fragment(["", ""], [part]);
    strings.push(`${strings.pop()}${inner.strings[0]}`, ...inner.strings.slice(1));
    strings.push(`${strings.pop()}${texts[index + 1]}`);
    values.push(...inner.values);
  });
  return new Fragment(strings, values);
}

export const joinFragments = (parts: readonly Fragment[], separator: string): Fragment =>
  fragment(["", ...parts.map((_part, index) => (index < parts.length - 1 ? separator : ""))], ...parts);

/** Names can't be bound, so only plain ones get into a statement. */
export function requireSqlName(name: string): string {
  if (!/^[A-Za-z_]\w*$/.test(name))
    throw new Error(`"${name}" is no valid name for a table, column or field.`);
  return name;
}

export const sqlName = (name: string): Fragment => new Fragment([`"${requireSqlName(name)}"`]);

export const allRows = ({ sql }: ControlPlane, { strings, values }: Fragment): Row[] =>
  sql.all(strings as TemplateStringsArray, ...values);

export const runStatement = ({ sql }: ControlPlane, { strings, values }: Fragment) =>
  sql.run(strings as TemplateStringsArray, ...values);
