import { recordClientError, type ClientErrorEvent } from "../errors/clientErrors.ts";
import { isLoopback } from "../validation/values.ts";
import { ControlPlaneFailure, responseFailure } from "./failure.ts";
import {
  DEFAULT_TIMEOUT_MS,
  IDEMPOTENCY_HEADER,
  mergeOperations,
  type CallOptions,
  type CalledOperation,
  type OperationClient,
  type OperationTable,
} from "./operation.ts";
import * as operationTables from "./operationTables.ts";
import { buildRequest } from "./request.ts";
import { createRetryKeys } from "./retryKeys.ts";

export interface OperationClientOptions {
  readonly baseUrl: string;
  /** Plain HTTP beyond this machine works either way; without this flag it is reported to diagnostics. */
  readonly allowInsecureHttp?: boolean;
  /** Which of the product's clients is calling, such as "desktop". */
  readonly surface: string;
  readonly clientVersion?: string;
  /** The user's languages, preferred first. They apply to an account that hasn't chosen one. */
  readonly languages?: () => readonly string[];
  /** Sent with every request, for operations that take their workspace from the header. */
  readonly workspaceId?: string;
  readonly telemetry?: { readonly onEvent: (event: ClientErrorEvent) => unknown };
  /** Whether nothing has answered lately. Work in a workspace then learns soon that it has no connection. */
  readonly isSilent?: () => boolean;
  /** Defaults to the global `fetch`. */
  readonly fetch?: typeof fetch;
}

const SILENCE_CHECK_MS = 8000;

/** Shared by all clients: some are made for a single call, and a retry comes from the next one. */
const sendOnce = createRetryKeys();

/** Aborts once it turns out that nothing answers. */
function watchSilence(isSilent: () => boolean): Disposable & { readonly signal: AbortSignal } {
  const silence = new AbortController();
  const timer = setInterval(() => isSilent() && silence.abort(), SILENCE_CHECK_MS);
  return { signal: silence.signal, [Symbol.dispose]: () => clearInterval(timer) };
}

/** `Response.blob` would join all chunks in one go. */
async function readInParts(body: ReadableStream<Uint8Array<ArrayBuffer>>): Promise<Blob> {
  const parts: Blob[] = [];
  await body.pipeTo(new WritableStream({ write: (chunk) => void parts.push(new Blob([chunk])) }));
  return new Blob(parts);
}

async function readBody(response: Response, parseJson: CallOptions["parseJson"]): Promise<unknown> {
  const content =
    parseJson && response.ok && response.body ? await readInParts(response.body) : await response.text();
  if (content === "") return undefined;
  try {
    return typeof content === "string" ? (JSON.parse(content) as unknown) : await parseJson?.(content);
  } catch (cause) {
    if (!response.ok) return undefined;
    throw new ControlPlaneFailure("CONTROL_PLANE_RESPONSE_INVALID", { status: response.status, cause });
  }
}

const isRedirect = (response: Response) =>
  response.type === "opaqueredirect" || (response.status >= 300 && response.status < 400);

async function send(
  url: string,
  init: RequestInit,
  fetchImpl: typeof fetch,
  parseJson: CallOptions["parseJson"],
): Promise<unknown> {
  try {
    const response = await fetchImpl(url, init);
    // A redirect would carry the token to whoever is named there.
    if (isRedirect(response)) {
      throw new ControlPlaneFailure("CONTROL_PLANE_REDIRECT_REFUSED", { status: response.status });
    }
    const body = await readBody(response, parseJson);
    if (!response.ok) throw responseFailure(response.status, body);
    return body;
  } catch (cause) {
    if (cause instanceof ControlPlaneFailure) throw cause;
    const isTimeout = init.signal?.aborted === true;
    throw new ControlPlaneFailure(isTimeout ? "CONTROL_PLANE_TIMEOUT" : "CONTROL_PLANE_UNREACHABLE", {
      cause,
    });
  }
}

const MALFORMED_RESPONSE_CODES = ["CONTROL_PLANE_RESPONSE_INVALID", "CONTROL_PLANE_REDIRECT_REFUSED"];

/** Server errors and malformed responses. Rejected requests and lost connections are routine. */
const shouldReport = ({ code, status }: ControlPlaneFailure) =>
  (status !== undefined && status >= 500) || MALFORMED_RESPONSE_CODES.includes(code);

const sendsInClear = (baseUrl: string) => {
  const url = new URL(baseUrl);
  return url.protocol === "http:" && !isLoopback(url);
};

/** A table's operations as methods. */
export function createOperationClient<Table extends OperationTable>(
  table: Table,
  options: OperationClientOptions,
): OperationClient<Table> {
  const { baseUrl, surface, clientVersion, languages, workspaceId, telemetry } = options;
  const root = baseUrl.replace(/\/$/, "");
  if (telemetry && !options.allowInsecureHttp && sendsInClear(baseUrl)) {
    recordClientError("CONTROL_PLANE_CONNECTION_IN_CLEAR", undefined, { surface, ...telemetry });
  }
  const commonHeaders = {
    Accept: "application/json",
    "X-Corvane-Surface": surface,
    ...(clientVersion !== undefined && { "X-Corvane-Client-Version": clientVersion }),
    ...(workspaceId !== undefined && { "X-Corvane-Workspace": workspaceId }),
  };
  const createMethod =
    (name: string, operation: CalledOperation) =>
    async (...values: readonly unknown[]) => {
      const optionsIndex = operation.arguments.length + (operation.access === "public" ? 0 : 1);
      const {
        signal,
        parseJson,
        timeoutMs = operation.timeoutMs,
      } = (values[optionsIndex] ?? {}) as CallOptions;
      signal?.throwIfAborted();
      const { path, headers, body } = buildRequest(operation, values);
      // What may take longer than others is left to its own limit.
      const isQuick = operation.access === "workspace" && timeoutMs <= DEFAULT_TIMEOUT_MS;
      using silence = isQuick && options.isSilent ? watchSilence(options.isSilent) : undefined;
      const signals = [signal, silence?.signal, AbortSignal.timeout(timeoutMs)].filter((each) => !!each);
      const call = (key?: string) =>
        send(
          root + path,
          {
            method: operation.method,
            headers: {
              ...commonHeaders,
              ...(languages && { "Accept-Language": languages().join(",") }),
              ...headers,
              ...(key !== undefined && { [IDEMPOTENCY_HEADER]: key }),
            },
            ...(body !== undefined && { body }),
            cache: "no-store",
            redirect: "manual",
            signal: AbortSignal.any(signals),
          },
          // Looked up with each call: start-up replaces it for the whole process.
          options.fetch ?? globalThis.fetch,
          parseJson,
        );
      // A blob's content can't be compared.
      const needsKey = operation.isCreation && !headers[IDEMPOTENCY_HEADER] && !(body instanceof Blob);
      try {
        if (!needsKey) return await call();
        return await sendOnce(`${root} ${workspaceId}\n${path}\n${body}`, call);
      } catch (failure) {
        signal?.throwIfAborted();
        if (telemetry && shouldReport(failure as ControlPlaneFailure)) {
          recordClientError("CONTROL_PLANE_REQUEST_FAILED", failure, {
            surface,
            context: () => ({ operation: name }),
            ...telemetry,
          });
        }
        throw failure;
      }
    };
  return Object.fromEntries(
    Object.entries(table).map(([name, operation]) => [name, createMethod(name, operation)]),
  ) as unknown as OperationClient<Table>;
}

export const controlPlaneOperations = mergeOperations(operationTables);

export type ControlPlaneClient = OperationClient<typeof controlPlaneOperations>;

export const createControlPlaneClient = (options: OperationClientOptions): ControlPlaneClient =>
  createOperationClient(controlPlaneOperations, options);
