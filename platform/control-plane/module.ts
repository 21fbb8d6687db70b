import type { IncomingMessage, ServerResponse } from "node:http";
import type { DatabaseSync } from "node:sqlite";
import type {
  Operation,
  OperationArgument,
  OperationTable,
  ReceivedValues,
  WorkspaceRole,
} from "@corvane/client-sdk/controlPlane/operation.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import type { Statements } from "@corvane/node/statements.ts";
import type { WebSocket } from "ws";
import type { OperationAudit } from "./governance/auditedOperations.ts";
import type { Provider, ServiceLookup } from "./services.ts";
import type { Transactions } from "./storage/transactions.ts";

/**
 * A module is one domain of the control plane: its tables and the handlers of its operations.
 *
 *     export const notes = controlPlaneModule({
 *       name: "notes",
 *       operations: noteOperations,
 *       migrations: { "create-notes": `CREATE TABLE notes (…) STRICT` },
 *       handlers: (plane) => ({
 *         renameNoteV1: (caller, _workspaceId, noteId, tag, { name }) => …,
 *       }),
 *     });
 *
 * A handler receives the caller and then the operation's arguments in the client's order. By then the server
 * has checked token, membership and role, and parsed the body. Path, query and header values are strings,
 * empty when absent. Register the module with one line in `modules.ts`.
 */

/** Whom an access token belongs to. */
export interface Principal {
  readonly actorId: string;
  readonly sessionId: string;
  /** Set for a token that is valid in one workspace only. */
  readonly onlyWorkspaceId?: string;
  /** Set for a token that programs use, not the product itself. */
  readonly isApiToken?: true;
}

interface Origin {
  /** Whether the request comes from the desktop that belongs to this control plane, which knows its key. */
  readonly isOwnDesktop?: boolean;
}

export interface Caller extends Principal, Origin {
  /** The account's language, or the device's until it has chosen one. */
  readonly locale: Locale;
  /** Aborts when the client disconnects before the response is complete. */
  readonly signal: AbortSignal;
}

/** The caller of a workspace-scoped operation. */
export interface WorkspaceCaller extends Caller {
  readonly workspaceId: string;
  /** The workspace's tenant. */
  readonly tenantId: string;
  readonly role: WorkspaceRole;
}

/** The caller of a public operation. The address serves for rate limits. */
export interface AnonymousCaller extends Origin {
  readonly address: string;
  readonly signal: AbortSignal;
}

interface CallerByAccess {
  public: AnonymousCaller;
  account: Caller;
  workspace: WorkspaceCaller;
}

type Chunks = Iterable<string | Uint8Array> | AsyncIterable<string | Uint8Array>;

/** A handler's result that sets its own status and headers, and is written chunk by chunk. */
export class StreamedResponse {
  readonly status: number;
  readonly headers: Readonly<Record<string, string>>;
  readonly chunks: Chunks;

  constructor(status: number, headers: Readonly<Record<string, string>>, chunks: Chunks) {
    this.status = status;
    this.headers = headers;
    this.chunks = chunks;
  }
}

export type OperationHandlers<Table> = {
  readonly [Name in keyof Table]: Table[Name] extends Operation<
    string,
    infer List,
    infer Result,
    infer Access
  >
    ? (
        caller: CallerByAccess[Access],
        ...values: ReceivedValues<List>
      ) => Result | StreamedResponse | Promise<Result | StreamedResponse>
    : never;
};

type NamedValues<List extends readonly unknown[]> = {
  readonly [Name in Extract<List[number], string>]: string;
};

type OtherValues<List extends readonly unknown[]> = List extends readonly [
  infer First extends OperationArgument,
  ...infer Rest,
]
  ? [...(First extends string ? [] : ReceivedValues<[First]>), ...OtherValues<Rest>]
  : [];

/** For an operation with many arguments: its handler takes those with a name as one object, before the others. */
export const byName =
  <List extends readonly OperationArgument[], Access extends keyof CallerByAccess, Result>(
    operation: Operation<string, List, unknown, Access>,
    handle: (
      caller: CallerByAccess[Access],
      named: NamedValues<List>,
      ...others: OtherValues<List>
    ) => Result,
  ) =>
  (caller: CallerByAccess[Access], ...values: ReceivedValues<List>): Result => {
    const named: Record<string, unknown> = {};
    const others: unknown[] = [];
    operation.arguments.forEach((argument, index) => {
      if (typeof argument === "string") named[argument] = values[index];
      else others.push(values[index]);
    });
    return handle(caller, named as NamedValues<List>, ...(others as OtherValues<List>));
  };

/** What all modules share. Only the database and the data folder survive a restart. */
export interface ControlPlane extends Transactions, ServiceLookup {
  readonly database: DatabaseSync;
  /** Cached statements with bound values: sql.get`… WHERE id = ${id}`. */
  readonly sql: Statements;
  /** For data that is too large for the database. */
  readonly dataRoot: string;
  /** Where clients reach it, once it listens or has been handed a connection. */
  readonly origin: Promise<string>;
  readonly now: () => number;
  readonly passwordHashCost: number;
  readonly desktopKey: string;
}

export type RawRoute = (url: URL, request: IncomingMessage, response: ServerResponse) => Promise<void>;

/**
 * Routes that read or write raw bytes, by method and path prefix. The server authenticates nobody here:
 * the route checks its own signed URL. An `ApiError` is reported as for operations.
 */
export type RawRoutes = Readonly<Record<`${"GET" | "HEAD" | "PUT" | "POST"} /${string}`, RawRoute>>;

/** Returns undefined for a token that this module did not issue, or that is no longer valid. */
export type Authenticator = (token: string, operation: Operation) => Principal | undefined;

/** SQL, or code for what SQL can't do. */
export type Migration = string | ((plane: ControlPlane) => void);

export type StopHook = () => void | Promise<void>;

export interface ControlPlaneModule {
  readonly name: string;
  /** Modules to migrate and start first, and to stop later. Accounts, workspaces, files and events always come first. */
  readonly dependsOn?: readonly string[];
  readonly operations?: OperationTable;
  /** By name. Each runs once per database, in this order. Never change or rename a released one. */
  readonly migrations?: Readonly<Record<string, Migration>>;
  readonly handlers?: (plane: ControlPlane) => Readonly<Record<string, (...values: never[]) => unknown>>;
  /** What the audit log says of operations, by their names. */
  readonly audits?: Readonly<Record<string, OperationAudit>>;
  readonly rawRoutes?: (plane: ControlPlane) => RawRoutes;
  /** By exact path. The server checks Host and Origin; the route authenticates its first message. */
  readonly webSockets?: (plane: ControlPlane) => Readonly<Record<string, (socket: WebSocket) => void>>;
  /** For modules that issue access tokens. */
  readonly authenticate?: (plane: ControlPlane) => Authenticator;
  /** What the module offers to others: see `services.ts`. */
  readonly provides?: readonly Provider<ControlPlane>[];
  /** Starts timers and workers once the server runs. Returns what stops them before the database closes. */
  readonly start?: (plane: ControlPlane) => StopHook | void;
}

type HandledOperations<Table> =
  | { readonly operations: Table; readonly handlers: (plane: ControlPlane) => OperationHandlers<Table> }
  | { readonly operations?: never; readonly handlers?: never };

export const controlPlaneModule = <const Table extends OperationTable>(
  module: Omit<ControlPlaneModule, "operations" | "handlers"> & HandledOperations<Table>,
): ControlPlaneModule => module as unknown as ControlPlaneModule;

/** An error response. Clients act on the code. */
export class ApiError extends Error {
  readonly status: number;
  readonly details: unknown;

  constructor(status: number, code: string, details?: unknown) {
    super(code);
    this.status = status;
    this.details = details;
  }
}

/** For what may be gone by now, or may not be the caller's to read: undefined then. */
export function unlessRefused<Result>(read: () => Result): Result | undefined {
  try {
    return read();
  } catch (failure) {
    if (failure instanceof ApiError) return undefined;
    throw failure;
  }
}

/** Rejects a write by a caller who hasn't seen the current version. */
export function requireVersion(tag: string, version: number, code = "VERSION_CONFLICT"): void {
  if (tag !== `"${version}"`) throw new ApiError(409, code);
}
