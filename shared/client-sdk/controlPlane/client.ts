import { recordClientError, type ClientErrorEvent } from "../errors/clientErrors.ts";
import { isLoopback } from "../validation/values.ts";
import { ControlPlaneFailure, refusal } from "./failure.ts";
import { entityTag, type Operation, type OperationClient, type OperationTable } from "./operation.ts";
import { controlPlaneOperations } from "./operations.ts";

export interface OperationClientOptions {
  readonly baseUrl: string;
  /** Plain HTTP beyond this machine works either way; the diagnostics name it unless it is meant. */
  readonly allowInsecureHttp?: boolean;
  /** Which of the product's clients asks, such as "desktop". */
  readonly surface: string;
  readonly clientVersion?: string;
  /** What the user speaks, the most liked first: an account that hasn't chosen a language has this one. */
  readonly languages?: () => readonly string[];
  /** The workspace in whose name this client asks. */
  readonly workspaceId?: string;
  readonly telemetry?: { readonly onEvent: (event: ClientErrorEvent) => unknown };
  /** The platform's own when left out. */
  readonly fetch?: typeof fetch;
}

interface Request {
  readonly path: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly content: string | undefined;
}

function requestOf(spec: Operation, values: readonly unknown[]): Request {
  const headers: Record<string, string> = {};
  const query = new URLSearchParams();
  let { path } = spec;
  let content: string | undefined;
  spec.arguments.forEach((argument, index) => {
    const value = values[index];
    if (argument === entityTag) {
      headers["If-Match"] = value as string;
    } else if (typeof argument === "object") {
      content = JSON.stringify(value ?? {});
      headers["Content-Type"] = "application/json";
    } else if (path.includes(`{${argument}}`)) {
      path = path.replace(`{${argument}}`, () => encodeURIComponent(value as string));
    } else if (value !== undefined && value !== "") {
      query.set(argument, `${value as string | number}`);
    }
  });
  if (!spec.isOpen) headers["Authorization"] = `Bearer ${values[spec.arguments.length] as string}`;
  return { path: query.size === 0 ? path : `${path}?${query.toString()}`, headers, content };
}

async function readAnswer(response: Response): Promise<unknown> {
  const content = await response.text();
  if (content === "") return undefined;
  try {
    return JSON.parse(content) as unknown;
  } catch (cause) {
    if (!response.ok) return undefined;
    throw new ControlPlaneFailure("CONTROL_PLANE_RESPONSE_INVALID", { status: response.status, cause });
  }
}

const isRedirect = (response: Response) =>
  response.type === "opaqueredirect" || (response.status >= 300 && response.status < 400);

async function send(url: string, init: RequestInit, fetchImpl: typeof fetch): Promise<unknown> {
  try {
    const response = await fetchImpl(url, init);
    // A redirect would carry the token to whoever is named there.
    if (isRedirect(response)) {
      throw new ControlPlaneFailure("CONTROL_PLANE_REDIRECT_REFUSED", { status: response.status });
    }
    const answer = await readAnswer(response);
    if (!response.ok) throw refusal(response.status, answer);
    return answer;
  } catch (cause) {
    if (cause instanceof ControlPlaneFailure) throw cause;
    const isTimeout = init.signal?.aborted === true;
    throw new ControlPlaneFailure(isTimeout ? "CONTROL_PLANE_TIMEOUT" : "CONTROL_PLANE_UNREACHABLE", {
      cause,
    });
  }
}

const BROKEN_ANSWERS = ["CONTROL_PLANE_RESPONSE_INVALID", "CONTROL_PLANE_REDIRECT_REFUSED"];

/** The server's own faults and broken answers; refusals and lost connections are daily life. */
const isWorthTelling = ({ code, status }: ControlPlaneFailure) =>
  (status !== undefined && status >= 500) || BROKEN_ANSWERS.includes(code);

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
  const common = {
    Accept: "application/json",
    "X-Corvane-Surface": surface,
    ...(clientVersion !== undefined && { "X-Corvane-Client-Version": clientVersion }),
    ...(workspaceId !== undefined && { "X-Corvane-Workspace": workspaceId }),
  };
  const call =
    (name: string, spec: Operation) =>
    async (...values: readonly unknown[]) => {
      const { path, headers, content } = requestOf(spec, values);
      try {
        return await send(
          root + path,
          {
            method: spec.method,
            headers: {
              ...common,
              ...(languages && { "Accept-Language": languages().join(",") }),
              ...headers,
            },
            ...(content !== undefined && { body: content }),
            cache: "no-store",
            redirect: "manual",
            signal: AbortSignal.timeout(spec.deadlineMs),
          },
          // Looked up with each call: start-up replaces it for the whole process.
          options.fetch ?? globalThis.fetch,
        );
      } catch (failure) {
        if (telemetry && isWorthTelling(failure as ControlPlaneFailure)) {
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
    Object.entries(table).map(([name, spec]) => [name, call(name, spec)]),
  ) as unknown as OperationClient<Table>;
}

export type ControlPlaneClient = OperationClient<typeof controlPlaneOperations>;

export const createControlPlaneClient = (options: OperationClientOptions): ControlPlaneClient =>
  createOperationClient(controlPlaneOperations, options);
