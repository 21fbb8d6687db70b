import { isRecord, present, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { validateKeltApiInput, type KeltApiRequest } from "./apiInput.ts";
import { CLI_PROVIDER, cliCommand, cliRequest, ostrelCliReadOnly } from "./cli.ts";
import type { KeltConnection } from "./connection.ts";
import type { KeltToolResult, OstrelApplication, OstrelStatus } from "./engine.ts";
import { KELT_PATHS } from "./protocol.ts";
import { assertWorkflowAccepted } from "./workflowActions.ts";

type Input = Readonly<Record<string, unknown>>;

const MAX_OUTPUT_LENGTH = 60_000;

/**
 * Decisions on to-dos have tools of their own, which check the form, its questions and what the member
 * asked for. Here, a text in a form could talk an agent into one.
 */
const RESERVED_PATHS: ReadonlySet<string> = new Set([
  KELT_PATHS.operate,
  KELT_PATHS.markRead,
  KELT_PATHS.operationResult,
  KELT_PATHS.logout,
]);

/** POST requests that only read, as the command-line tool makes them. */
const QUERY_PATHS: ReadonlySet<string> = new Set([
  KELT_PATHS.searchTodos,
  KELT_PATHS.todoState,
  KELT_PATHS.detail,
  KELT_PATHS.log,
  KELT_PATHS.relatedRequests,
  KELT_PATHS.workflowDefinition,
]);

const VERIFICATION = { AUTHORIZED: "valid", EXPIRED: "invalid", AUTH_REQUIRED: "missing" } as const;

export function sessionStatus(
  { id, systemName }: OstrelApplication,
  { status, workflowAuthorized, userId, userName }: OstrelStatus,
): KeltToolResult {
  const metadata = present({
    configured: true,
    hostAvailable: true,
    credentialExposed: false,
    verification: VERIFICATION[status],
    applicationId: id,
    systemName,
    profile: userId,
    userName,
    workflowAuthorized,
  });
  return { ok: true, output: JSON.stringify(metadata), metadata };
}

export const isCliInput = (input: Input): boolean => input["provider"] === CLI_PROVIDER;

const pathOf = ({ path }: KeltApiRequest) => new URL(path, "https://kelt.invalid").pathname;

const isQuery = (request: KeltApiRequest) => request.method === "GET" || QUERY_PATHS.has(pathOf(request));

async function requestOf(input: Input, resolveCli: () => Promise<string>): Promise<KeltApiRequest> {
  if (!isCliInput(input)) return validateKeltApiInput(input);
  const request = validateKeltApiInput(await cliRequest(await resolveCli(), cliCommand(input)));
  // What was approved as reading must not write.
  if (ostrelCliReadOnly(input) && !isQuery(request)) throw new Error("OSTREL_KELT_CLI_INSTALLATION_INVALID");
  return request;
}

export async function apiRequest(
  connection: KeltConnection,
  input: Input,
  resolveCli: () => Promise<string>,
): Promise<KeltToolResult> {
  const request = await requestOf(input, resolveCli);
  if (RESERVED_PATHS.has(pathOf(request).toLowerCase())) throw new Error("OSTREL_KELT_REQUEST_DENIED");
  const answer = isQuery(request)
    ? await connection.queryRaw(request.path, request.body, request.method)
    : await connection.operate(request.path, request.body ?? {}, request.method);
  if (!isQuery(request)) assertWorkflowAccepted(answer);
  const code = valueAt(answer, "code");
  const data = isRecord(valueAt(answer, "data")) ? valueAt(answer, "data") : answer;
  const text = JSON.stringify(data);
  const output =
    text.length > MAX_OUTPUT_LENGTH
      ? JSON.stringify({ cut: true, text: text.slice(0, MAX_OUTPUT_LENGTH) })
      : text;
  return {
    ok: code === undefined || code === 0 || code === 200,
    output,
    metadata: { credentialExposed: false, verification: "valid" },
  };
}
