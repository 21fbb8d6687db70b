import { isFilledText, isOneOf, isRecord, isString, type ValueRecord } from "../../validation/values.ts";

export interface HttpUrlParts {
  readonly scheme: "http" | "https";
  readonly host: string;
  /** The rest, with query and fragment. */
  readonly path: string;
}

const WITH_SCHEME = /^([a-z][a-z\d+.-]*):\/\/(.*)$/is;

export function splitHttpUrl(url: string): HttpUrlParts {
  const text = url.trim();
  const [, scheme = "", rest = ""] = WITH_SCHEME.exec(text) ?? ["", "", text.replace(/^\/\//, "")];
  const end = rest.search(/[/?#]/);
  return {
    scheme: scheme.toLowerCase() === "https" ? "https" : "http",
    host: end < 0 ? rest : rest.slice(0, end),
    path: end < 0 ? "" : rest.slice(end),
  };
}

export const HTTP_AUTH_KINDS = ["none", "bearer", "basic", "api-key"] as const;
export type HttpAuthKind = (typeof HTTP_AUTH_KINDS)[number];

export const DEFAULT_API_KEY_HEADER = "X-API-Key";

export function httpAuthKind({
  authType,
  auth_mode: older,
  api_auth_type: apiKind,
}: ValueRecord): HttpAuthKind {
  const kind = isFilledText(authType) ? authType.trim() : isString(older) ? older.trim() : "";
  const refined = kind === "api-key" && isString(apiKind) ? apiKind.trim() : "";
  if (refined === "bearer" || refined === "basic") return refined;
  return isOneOf(kind, HTTP_AUTH_KINDS) ? kind : "none";
}

export function httpAuthSettings(configuration: ValueRecord) {
  const { authReference, api_key: older, authUsername, apiKeyHeader } = configuration;
  return {
    type: httpAuthKind(configuration),
    secret: isFilledText(authReference) ? authReference : isString(older) ? older : "",
    username: isString(authUsername) ? authUsername : "",
    headerName: isFilledText(apiKeyHeader) ? apiKeyHeader : DEFAULT_API_KEY_HEADER,
  };
}

export function httpHeaderNames({ headers, requestParameters: rows }: ValueRecord): string[] {
  const names = (Array.isArray(rows) ? rows : []).flatMap((row: unknown) =>
    isRecord(row) && row["location"] === "header" && !row["parentId"] && isFilledText(row["name"])
      ? [row["name"].trim()]
      : [],
  );
  return [...(isRecord(headers) ? Object.keys(headers) : []), ...names];
}
