import type { IncomingMessage, ServerResponse } from "node:http";
import type { DatabaseSync, SQLTagStore } from "node:sqlite";
import type { Operation } from "@corvane/client-sdk/controlPlane/operation.ts";
import type { Locale } from "@corvane/localization/locales.ts";

/**
 * A subsystem of the control plane: its tables, and what answers its operations.
 *
 *     export const notes = controlPlaneModule({
 *       name: "notes",
 *       operations: noteOperations,
 *       migrations: [`CREATE TABLE notes (…) STRICT`],
 *       handlers: ({ sql, now }) => ({
 *         renameNoteV1: (caller, noteId, tag, change) => …,
 *       }),
 *     });
 *
 * Handlers get who asks and then the operation's arguments, in the order of the client. Path, query and
 * entity tag come as texts, empty when left out; a body is whatever was sent. `modules.ts` lists them all.
 */

/** Whose access token came with the request; an open operation has nobody. */
export interface Caller {
  readonly actorId: string;
  readonly sessionId: string;
  /** The language of the device, for accounts that haven't chosen one. */
  readonly locale: Locale;
  /** Fires when nobody waits for the answer any more. */
  readonly left: AbortSignal;
}

/** Where an open request comes from, for limits on how often one may try. */
export interface Visitor {
  readonly address: string;
}

type Pieces = Iterable<string> | AsyncIterable<Uint8Array>;

/** What an operation gives whose answer goes out in pieces, each as soon as it is there. */
export class StreamedAnswer {
  readonly status: number;
  readonly headers: Readonly<Record<string, string>>;
  readonly pieces: Pieces;

  constructor(status: number, headers: Readonly<Record<string, string>>, pieces: Pieces) {
    this.status = status;
    this.headers = headers;
    this.pieces = pieces;
  }
}

type Received<Values> = {
  readonly [Index in keyof Values]: Values[Index] extends string
    ? string
    : string extends Values[Index]
      ? string
      : unknown;
};

export type OperationHandlers<Table> = {
  readonly [Name in keyof Table]: Table[Name] extends Operation<infer Values, infer Answer, infer Open>
    ? (
        who: Open extends true ? Visitor : Caller,
        ...values: Received<Values> extends infer All extends readonly unknown[] ? All : never
      ) => Answer | StreamedAnswer | Promise<Answer | StreamedAnswer>
    : never;
};

/** What all modules share. Only the database and the data folder survive a restart. */
export interface ControlPlane {
  readonly database: DatabaseSync;
  /** Asks the database with values in their places, sql.get`… WHERE id = ${id}`, and keeps the statement. */
  readonly sql: SQLTagStore;
  /** For what is too large for the database. */
  readonly dataRoot: string;
  readonly now: () => number;
  /** All or nothing; inside another one it is a part of that. */
  readonly transaction: <Result>(action: () => Result) => Result;
}

/**
 * What takes or gives bytes instead of records, by method and the beginning of the path. Nobody signs in
 * here: the address is signed, and who answers checks that. A `Refusal` is answered as everywhere.
 */
export type ByteRoutes = Readonly<
  Record<
    `${"GET" | "PUT"} /${string}`,
    (url: URL, request: IncomingMessage, response: ServerResponse) => Promise<void>
  >
>;

export type Login = Pick<Caller, "actorId" | "sessionId">;
export type Authenticator = (token: string, operation: Operation) => Login | undefined;

export interface ControlPlaneModule {
  readonly name: string;
  readonly operations: Readonly<Record<string, Operation>>;
  /** Run once each, in their order, when a database meets them for the first time. Never change one. */
  readonly migrations: readonly string[];
  readonly handlers: (plane: ControlPlane) => Readonly<Record<string, (...values: never[]) => unknown>>;
  readonly byteRoutes?: (plane: ControlPlane) => ByteRoutes;
  /** Whose access token this is, for modules that issue some. */
  readonly authenticate?: (plane: ControlPlane) => Authenticator;
}

export const controlPlaneModule = <const Table extends Readonly<Record<string, Operation>>>(
  module: Omit<ControlPlaneModule, "operations" | "handlers"> & {
    readonly operations: Table;
    readonly handlers: (plane: ControlPlane) => OperationHandlers<Table>;
  },
): ControlPlaneModule => module as unknown as ControlPlaneModule;

/** The answer to a request that is not done; `code` is what clients act on. */
export class Refusal extends Error {
  readonly status: number;
  readonly details: unknown;

  constructor(status: number, code: string, details?: unknown) {
    super(code);
    this.status = status;
    this.details = details;
  }
}

/** Refuses a write by somebody who hasn't seen the newest version. */
export function requireVersion(tag: string, version: number): void {
  if (tag !== `"${version}"`) throw new Refusal(409, "VERSION_CONFLICT");
}
