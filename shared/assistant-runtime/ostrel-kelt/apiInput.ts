import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { boundedString } from "@corvane/client-sdk/validation/schemas.ts";
import * as z from "zod/mini";

const PLACEHOLDER_ORIGIN = "https://kelt.invalid";

/** Other ways to write a path: servers may read them as the plain one, which is checked by what it calls. */
const AMBIGUOUS = /[%;\\]|\/(?:\/|$)/;

/** A path of the platform's interface, and nothing that leads out of it. */
function isApiPath(path: string): boolean {
  if (!path.startsWith("/api/") || !URL.canParse(path, PLACEHOLDER_ORIGIN)) return false;
  const url = new URL(path, PLACEHOLDER_ORIGIN);
  return (
    url.origin === PLACEHOLDER_ORIGIN &&
    url.pathname.startsWith("/api/") &&
    !AMBIGUOUS.test(url.pathname) &&
    url.search === "" &&
    url.hash === ""
  );
}

const scalar = z.lazy(() => z.union([boundedString(4000), z.number(), z.boolean()]));

const inputSchema = z.lazy(() =>
  z.object({
    method: z.optional(z.enum(["GET", "POST", "PUT", "PATCH", "DELETE"])),
    path: boundedString(1000, 1).check(z.refine(isApiPath)),
    query: z.optional(z.record(boundedString(200, 1), scalar)),
    body: z.optional(z.record(z.string(), z.unknown())),
  }),
);

export interface KeltApiRequest {
  readonly method: "GET" | "POST" | "PUT" | "PATCH" | "DELETE";
  /** With the query. */
  readonly path: string;
  readonly body?: Readonly<Record<string, unknown>>;
}

/** The request that an agent's tool input stands for. Headers, and so logins, are never its to choose. */
export function validateKeltApiInput(input: unknown): KeltApiRequest {
  const { method = "GET", path, query = {}, body } = parse(inputSchema, input, "OSTREL_KELT_REQUEST_INVALID");
  if (method === "GET" && body) throw new Error("OSTREL_KELT_REQUEST_INVALID");
  const search = new URLSearchParams(Object.entries(query).map(([name, value]) => [name, String(value)]));
  return { method, path: search.size > 0 ? `${path}?${search.toString()}` : path, ...(body && { body }) };
}
