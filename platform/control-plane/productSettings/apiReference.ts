/*
 * Describes the operations that tokens and keys may call, as a readable page at /openapi and as an
 * OpenAPI document at /openapi.json. Both are built on each request from the same descriptions,
 * which are derived from the client's operation declarations. An operation therefore appears or
 * disappears with its declared token scope, without a change here. The texts follow the language
 * of the request.
 */
import { controlPlaneOperations } from "@corvane/client-sdk/controlPlane/client.ts";
import type { Operation } from "@corvane/client-sdk/controlPlane/operation.ts";
import { escapeHtml } from "@corvane/client-sdk/text/html.ts";
import { createTranslator, type MessageKey, type Translate } from "@corvane/localization";
import * as z from "zod/mini";
import { sendPage } from "../guide/page.ts";
import { ApiError, type RawRoute } from "../module.ts";
import { requestLocale } from "../server/requestLocale.ts";

/** The reference of what tokens and keys may call, derived from the operations' declarations. */

const SUMMARIES: Readonly<Record<string, MessageKey>> = {
  getProfileV1: "apiReference.operation.getProfile",
  listWorkspacesV1: "apiReference.operation.listWorkspaces",
  getWorkspaceV1: "apiReference.operation.getWorkspace",
  startAutomationRunV1: "apiReference.operation.startAutomationRun",
  getAutomationRunV1: "apiReference.operation.getAutomationRun",
  listWorkspaceRepositoriesV1: "apiReference.operation.listRepositories",
  addWorkspaceRepositoryV1: "apiReference.operation.addRepository",
  removeWorkspaceRepositoryV1: "apiReference.operation.removeRepository",
};

/**
 * Turns one declaration into plain values that both outputs share, with the texts already
 * translated.
 */
function describe(name: string, operation: Operation, t: Translate) {
  const { method, path, access, tokenScope, minimumRole } = operation;
  // Arguments are either plain names or objects. The first object with a schema supplies the
  // request body, and without one the schema is undefined.
  const schema = operation.arguments.map((each) => typeof each === "object" && each.schema).find(Boolean);
  // An operation missing from SUMMARIES is still listed, under its name in the code.
  const summary = SUMMARIES[name];
  return {
    name,
    method,
    path,
    summary: summary ? t(summary) : name,
    requirements: [
      tokenScope === "ANY"
        ? t("apiReference.anyScope")
        : t("apiReference.scope", { scope: String(tokenScope) }),
      access === "workspace" ? t("apiReference.role", { role: minimumRole }) : t("apiReference.personalOnly"),
    ].join(" · "),
    parameters: operation.arguments.flatMap((each) => {
      // An object counts as a parameter only if it has a name. One without a name, such as a body,
      // is left out here.
      if (typeof each === "object")
        return each.name ? [{ name: each.name, in: each.in, required: false }] : [];
      // A plain name that stands in braces in the path is a required path parameter: workspaceId
      // in /v1/workspaces/{workspaceId}. Any other plain name becomes an optional query parameter.
      const required = path.includes(`{${each}}`);
      return [{ name: each, in: required ? "path" : "query", required }];
    }),
    body: schema && z.toJSONSchema(schema, { io: "input", unrepresentable: "any" }),
  };
}

/**
 * This filter decides what becomes public: an operation that declares no token scope stays out of
 * both outputs. Operations on the same path keep the order of their declaration, since the sort is
 * stable.
 */
const publicOperations = (t: Translate) =>
  Object.entries<Operation>(controlPlaneOperations)
    .filter(([, { tokenScope }]) => tokenScope !== undefined)
    .map(([name, operation]) => describe(name, operation, t))
    .toSorted((one, other) => one.path.localeCompare(other.path));

function openApiDocument(origin: string, t: Translate): object {
  const paths: Record<string, Record<string, object>> = {};
  for (const { name, method, path, summary, requirements, parameters, body } of publicOperations(t)) {
    // Operations on one path share an entry, which the first of them creates. A GET and a POST
    // become its keys "get" and "post", in the lower case that OpenAPI requires.
    (paths[path] ??= {})[method.toLowerCase()] = {
      operationId: name,
      summary,
      description: requirements,
      parameters: parameters.map((parameter) => ({ ...parameter, schema: { type: "string" } })),
      ...(body && { requestBody: { required: true, content: { "application/json": { schema: body } } } }),
      responses: {
        "2XX": { description: t("apiReference.success") },
        default: { description: t("apiReference.failure") },
      },
    };
  }
  // The bearer scheme is declared at the top level, so it applies to each operation without being
  // repeated there.
  return {
    openapi: "3.1.0",
    info: { title: t("apiReference.title"), version: "1" },
    servers: [{ url: origin }],
    security: [{ bearer: [] }],
    components: { securitySchemes: { bearer: { type: "http", scheme: "bearer" } } },
    paths,
  };
}

function referenceHtml(origin: string, t: Translate): string {
  // Only the text is escaped. The tag goes in as it is, so it has to be a fixed name.
  const element = (tag: string, text: string) => `<${tag}>${escapeHtml(text)}</${tag}>`;
  const operations = publicOperations(t).flatMap(({ method, path, summary, requirements, body }) => {
    // Builds a sample body from the schema's top-level properties. A text property url gives
    // {"url":"<string>"}, and a property without a simple type shows "<value>". The angle brackets
    // are escaped later, by element.
    const fields = Object.entries(body ? (body.properties ?? {}) : {}).map(([name, field]) => [
      name,
      `<${String((typeof field === "object" && field.type) || "value")}>`,
    ]);
    const example = body ? `\n\n${JSON.stringify(Object.fromEntries(fields))}` : "";
    return [
      element("h2", summary),
      element("p", requirements),
      element("pre", `${method} ${path}${example}`),
    ];
  });
  // $KEY and {workspaceId} are left in the command for the reader to fill in, while the origin is
  // already that of the request.
  return [
    element("p", t("settings.openPlatform.accessHint")),
    element("pre", `curl -H "Authorization: Bearer $KEY" \\\n  ${origin}/v1/workspaces/{workspaceId}`),
    element("p", `${t("apiReference.success")} ${t("apiReference.failure")}`),
    `<p><a href="/openapi.json">${escapeHtml(t("apiReference.document"))}</a></p>`,
    ...operations,
  ].join("");
}

export const serveApiReference: RawRoute = async ({ origin, pathname }, { headers }, response) => {
  const locale = requestLocale(headers);
  const t = createTranslator(locale);
  if (pathname === "/openapi")
    return sendPage(response, locale, t("apiReference.title"), referenceHtml(origin, t));
  // Any other path that reaches this route is answered as not found.
  if (pathname !== "/openapi.json") throw new ApiError(404, "ROUTE_NOT_FOUND");
  // The document contains translated texts, so caches must keep one copy for each language.
  response.writeHead(200, { "Content-Type": "application/json; charset=utf-8", Vary: "Accept-Language" });
  response.end(JSON.stringify(openApiDocument(origin, t), undefined, 2));
};
