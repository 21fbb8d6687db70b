/*
 * Turns the parts of a request into the list of arguments that a handler takes. The parser is
 * prepared once for an operation, which also checks its path, and can then be applied to any
 * number of requests. Reading the body is a separate, asynchronous step that has to come first,
 * since the parser takes the body from its input.
 */
import type { IncomingMessage } from "node:http";
import type { Operation } from "@corvane/client-sdk/controlPlane/operation.ts";
import type { output, ZodMiniType } from "zod/mini";
import { ApiError } from "../module.ts";
import { readContent } from "./readContent.ts";

/** What a request brings, before any of it is checked. */
export interface RequestInput {
  readonly headers: IncomingMessage["headers"];
  readonly path: Readonly<Record<string, string>>;
  readonly query: URLSearchParams;
  readonly body: unknown;
}

/** Parses part of a request; a mismatch is 400 "REQUEST_INVALID" with the first wrong field. */
export function parseRequest<Schema extends ZodMiniType>(schema: Schema, value: unknown): output<Schema> {
  const result = schema.safeParse(value);
  if (result.success) return result.data;
  // An issue at "items", 0, "name" gives the field "items.0.name". If the value as a whole is
  // wrong the path is empty, and the error has no details.
  const field = result.error.issues[0]?.path.join(".");
  throw new ApiError(400, "REQUEST_INVALID", field ? { field } : undefined);
}

export async function readJsonBody(operation: Operation, request: IncomingMessage): Promise<unknown> {
  const argument = operation.arguments.find((each) => typeof each === "object" && each.in === "body");
  if (typeof argument !== "object") return undefined;
  // An error response still has to go out over the same connection.
  if (argument.unparsed === "stream") return request.iterator({ destroyOnReturn: false });
  const bytes = await readContent(request, operation.maxBodyBytes);
  // Raw bytes are returned before any decoding, which could change content that isn't UTF-8.
  if (argument.unparsed) return bytes;
  const content = bytes.toString("utf8");
  try {
    return content === "" ? undefined : (JSON.parse(content) as unknown);
  } catch {
    throw new ApiError(400, "REQUEST_INVALID");
  }
}

export const namedValue = ({ path, query }: RequestInput, name: string): string =>
  path[name] ?? query.get(name) ?? "";

/**
 * Node stores header names in lower case, so the name has to be lowered before the lookup.
 */
export const headerValue = ({ headers }: RequestInput, name: string): string =>
  String(headers[name.toLowerCase()] ?? "");

/** Returns the function that turns a request into the handler's arguments. */
export function argumentParser(operation: Operation): (input: RequestInput) => unknown[] {
  for (const [, name = ""] of operation.path.matchAll(/\{(\w+)\}/g)) {
    // This runs when the parser is made: a path with "{noteId}" fails here unless "noteId" is
    // among the arguments.
    if (!operation.arguments.includes(name)) throw new Error(`${operation.path} has no argument "${name}".`);
  }
  return (input) =>
    operation.arguments.map((argument) => {
      if (typeof argument === "string") return namedValue(input, argument);
      if (argument.in === "header") return headerValue(input, argument.name ?? "");
      // The query values stay strings, and the last one wins if a key is repeated.
      if (argument.in === "query") return Object.fromEntries(input.query);
      return argument.schema ? parseRequest(argument.schema, input.body) : input.body;
    });
}
