/*
 * Turns a declared operation and a flat list of values into the path, headers and body of an HTTP
 * request. buildRequest sorts the values by position into path, query, body and headers, then has
 * operationPath fill the route. It sends nothing itself, and a value unfit for the path makes it
 * throw.
 */
import { ControlPlaneFailure } from "./failure.ts";
import type { CalledOperation } from "./operation.ts";

/** URL parsers resolve these segments, percent-encoded or not, so they would change the route. */
export const isPathValue = (value: unknown): value is string =>
  typeof value === "string" && value !== "" && value !== "." && value !== "..";

/** The operation's path with its placeholders filled, for callers that make the HTTP request themselves. */
export const operationPath = ({ path }: CalledOperation, values: Readonly<Record<string, unknown>>): string =>
  path.replace(/\{(\w+)\}/g, (_placeholder, name: string) => {
    const value = values[name];
    // Also catches a placeholder for which no value was given. The failure carries the
    // placeholder's name, not the value.
    if (!isPathValue(value))
      throw new ControlPlaneFailure("CONTROL_PLANE_PATH_INVALID", { details: { name } });
    // Keeps the value within one segment: "a/b" becomes "a%2Fb".
    return encodeURIComponent(value);
  });

export interface OperationRequest {
  /** With the query. */
  readonly path: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly body: string | Blob | undefined;
}

type QueryValue = string | number | boolean | readonly (string | number)[] | null | undefined;

/** A field that is already JSON, in a blob, goes into the body without being read. */
function jsonBody(value: object): string | Blob {
  // Looks at the top level only and takes the first Blob it finds, so a body should hold at most
  // one.
  const [key, encoded] = Object.entries(value).find(([, field]) => field instanceof Blob) ?? [];
  if (key === undefined) return JSON.stringify(value);
  // The key set to undefined vanishes from the JSON, and slice removes the opening brace. With a
  // blob in "file" and a = 1 the rest is "a":1} and follows a comma; with nothing else it is just
  // } and needs none.
  const others = JSON.stringify({ ...value, [key]: undefined }).slice(1);
  return new Blob([`{${JSON.stringify(key)}:`, encoded as Blob, others === "}" ? "" : ",", others]);
}

export function buildRequest(operation: CalledOperation, values: readonly unknown[]): OperationRequest {
  const headers: Record<string, string> = {};
  const pathValues: Record<string, unknown> = {};
  const query = new URLSearchParams();
  const addQuery = (name: string, value: unknown) => {
    // Null, undefined and empty lists end up as "" and are left out, while 0 and false are sent. A
    // list such as [1, 2] becomes "1,2".
    const text = String((value as QueryValue) ?? "");
    if (text !== "") query.set(name, text);
  };
  let body: OperationRequest["body"];
  operation.arguments.forEach((argument, index) => {
    const value = values[index];
    if (typeof argument === "string") {
      if (operation.path.includes(`{${argument}}`)) pathValues[argument] = value;
      else addQuery(argument, value);
    } else if (argument.in === "query") {
      for (const [name, member] of Object.entries(value ?? {})) addQuery(name, member);
    } else if (argument.in === "body") {
      // A missing value still sends an empty object, together with the content type.
      body = jsonBody(value ?? {});
      headers["Content-Type"] = "application/json";
    } else if (argument.name !== undefined && value !== undefined) {
      headers[argument.name] = value as string;
    }
  });
  if (operation.access !== "public") {
    // The token stands right behind the declared arguments: with two of them it is values[2]. A
    // caller that leaves out an optional argument must still keep its place with undefined.
    headers["Authorization"] = `Bearer ${values[operation.arguments.length] as string}`;
  }
  const path = operationPath(operation, pathValues);
  return { path: query.size === 0 ? path : `${path}?${query.toString()}`, headers, body };
}
