import { isRecord, isString, parseJson, type ValueRecord } from "../../validation/values.ts";
import type { NumberedOrchestrationPage, OrchestrationVariable } from "../productRecords.ts";

export const VARIABLE_NAME = /^[A-Z_][A-Z0-9_]{0,127}$/;
/** Stands for a secret that the server has, in both directions. */
export const KEPT_SECRET = "***";

export const VARIABLE_KINDS = ["VALUE", "SECRET_REFERENCE"] as const;
export type VariableKind = (typeof VARIABLE_KINDS)[number];
export const VARIABLE_CATEGORIES = ["VARIABLE", "DATABASE"] as const;

export interface OrchestrationVariableInput {
  readonly id?: string | undefined;
  readonly version?: number | undefined;
  readonly name: string;
  readonly kind: VariableKind;
  readonly storedValue: string;
  readonly description: string;
  /** A second name by which texts can refer to it. */
  readonly bindingName?: string | undefined;
}

export interface OrchestrationVariablePageRequest {
  readonly page: number;
  readonly pageSize: number;
  readonly query?: string | undefined;
  readonly kind?: "ALL" | VariableKind | undefined;
  readonly category?: (typeof VARIABLE_CATEGORIES)[number] | undefined;
}

export type OrchestrationVariablePage = NumberedOrchestrationPage<OrchestrationVariable>;

/** How texts of a graph refer to a variable. */
export const variableReference = (name: string): string => `{{workspace.${name}}}`;

const REFERENCE = /^\s*\{\{\s*workspace\.([A-Za-z_][A-Za-z0-9_]*)\s*\}\}\s*$/;

/** The variable that a text stands for, if it is nothing but a reference. */
export const referencedVariable = (text: unknown): string | undefined =>
  isString(text) ? REFERENCE.exec(text)?.[1] : undefined;

const ANY_REFERENCE = /\{\{[^{}]*?\bworkspace\.([A-Za-z_][A-Za-z0-9_]*)|secret:\/\/([A-Za-z_][A-Za-z0-9_]*)/g;

/** The names of all variables that the texts of a value refer to. */
export function referencedVariables(value: unknown): string[] {
  if (isString(value))
    return Array.from(value.matchAll(ANY_REFERENCE), ([, name, secret]) => name ?? secret ?? "");
  if (Array.isArray(value)) return value.flatMap(referencedVariables);
  return isRecord(value) ? Object.values(value).flatMap(referencedVariables) : [];
}

/** Begins the description of a variable that holds a database connection. */
export const DATABASE_MARKER = "corvane-database:";

export interface DatabaseDescriptor {
  readonly name: string;
  readonly description: string;
  readonly engine: string;
  readonly host: string;
  readonly port: number;
  readonly database: string;
  readonly username: string;
}

const textIn = (record: ValueRecord, key: string) => (isString(record[key]) ? record[key] : "");

export function readDatabaseVariableDescriptor({
  kind,
  description,
}: Pick<OrchestrationVariable, "kind" | "description">): DatabaseDescriptor | undefined {
  if (kind !== "SECRET_REFERENCE" || !description.startsWith(DATABASE_MARKER)) return undefined;
  const record = parseJson(description.slice(DATABASE_MARKER.length));
  if (!isRecord(record)) return undefined;
  const port = Number(record["port"] ?? 5432);
  return {
    name: textIn(record, "name"),
    description: textIn(record, "description"),
    engine: textIn(record, "engine") || "postgresql",
    host: textIn(record, "host"),
    port: Number.isFinite(port) ? port : 5432,
    database: textIn(record, "database"),
    username: textIn(record, "username"),
  };
}

export const describeDatabase = (descriptor: DatabaseDescriptor): string =>
  DATABASE_MARKER + JSON.stringify(descriptor);

export function buildDatabaseConnectionUrl(
  engine: string,
  host: string,
  port: string | number,
  database: string,
  user: string,
  password: string,
  rawUrl: string,
): string {
  if (engine === "jdbc") return rawUrl;
  const [username, secret] = [encodeURIComponent(user), encodeURIComponent(password)];
  const address = `${host}:${port}`;
  switch (engine) {
    case "sqlserver":
      return `jdbc:sqlserver://${address};databaseName=${database};user=${username};password=${secret};encrypt=true`;
    case "oracle":
      return `jdbc:oracle:thin:${username}/${secret}@//${address}/${database}`;
    case "kingbase":
      return `jdbc:kingbase8://${address}/${database}?user=${username}&password=${secret}`;
    case "dameng":
      return `jdbc:dm://${address}?schema=${encodeURIComponent(database)}&user=${username}&password=${secret}`;
    default:
      return `jdbc:${engine}://${address}/${database}?user=${username}&password=${secret}`;
  }
}

/** Also of a reference to a saved connection, and of an address that is masked. */
const SUPPORTED_ADDRESS = /^\s*(?:(?:jdbc:)?(?:postgres(?:ql)?|mysql|mariadb):|secret:|\{\{|\[)/i;

/** Whether the server has a driver. The engine "jdbc" only has addresses. */
export const isDatabaseSupported = (engine: string, address: string): boolean =>
  address.trim() === "" ? ["postgresql", "mysql", "jdbc"].includes(engine) : SUPPORTED_ADDRESS.test(address);

export interface DatabaseSchema {
  readonly tables: readonly { readonly name: string; readonly columns: readonly string[] }[];
}
