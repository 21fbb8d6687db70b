import type { ZodMiniType, input, output } from "zod/mini";
import type { PersonalTokenScope } from "../identity/personalTokens.ts";

/**
 * Each control-plane operation is declared once, as data. The client's methods and the local control
 * plane's routes, access checks and body parsing all derive from the declaration.
 *
 *     renameNoteV1: operation(
 *       "PATCH /v1/workspaces/{workspaceId}/notes/{noteId}",
 *       "workspaceId", "noteId", entityTag, body(z.lazy(() => z.object({ name: line(100) }))),
 *     ).role("ADMIN").returns<Note>(),
 *
 *     await client.renameNoteV1(workspaceId, noteId, '"7"', { name }, accessToken, { signal });
 *
 * Arguments are listed in call order. A name fills its placeholder in the path, or else becomes a query
 * parameter. The access token follows them (unless the operation is `public`), then optional `CallOptions`.
 *
 * An operation with a "workspaceId" argument is workspace-scoped: the server requires membership and, if
 * there is a "tenantId" argument, that it is the workspace's tenant. Unless `role` says otherwise, every
 * member may GET and everybody but viewers may write.
 *
 * One that makes something new `creates()`, so that repeating it after a lost response makes no second one.
 */

type Method = "GET" | "POST" | "PUT" | "PATCH" | "DELETE";
type Route = `${Method} /${string}`;

/** From least to most privileged. */
export const WORKSPACE_ROLES = ["VIEWER", "MEMBER", "ADMIN", "OWNER"] as const;
export type WorkspaceRole = (typeof WORKSPACE_ROLES)[number];

/** The type parameters are what the client passes and what the handler receives. */
export interface Argument<Sent = unknown, Received = unknown> {
  readonly in: "header" | "query" | "body";
  readonly name?: string;
  readonly schema?: ZodMiniType;
  readonly unparsed?: true | "stream";
  /** Never set: carries the types. */
  readonly types?: { readonly sent: Sent; readonly received: Received };
}

export type OperationArgument = string | Argument;

/** A request header. Handlers receive "" when it is absent. */
export const header = <Sent extends string | undefined = string>(name: string): Argument<Sent, string> => ({
  in: "header",
  name,
});

/** The version that the caller last saw, quoted as in `"7"`. A write to any other version is a conflict. */
export const entityTag = header("If-Match");

export const IDEMPOTENCY_HEADER = "Idempotency-Key";

/** The server runs the operation once per caller and key, and replays its response to a retry. */
export const idempotencyKey = header<string | undefined>(IDEMPOTENCY_HEADER);

/** An object whose members become query parameters. Arrays are joined with commas; empty values are omitted. */
export const query = <Sent extends object>(): Argument<Sent, { readonly [Key in keyof Sent]?: string }> => ({
  in: "query",
});

/** Records of any keys, such as JSON, stay as they are: their type may contain itself without end. */
type DeepReadonly<Value> = Value extends object
  ? string extends keyof Value
    ? Value
    : { readonly [Key in keyof Value]: DeepReadonly<Value[Key]> }
  : Value;

/** A schema's input type. Fields that accept anything and then check it get their parsed type. */
type BodyInput<In, Out> = unknown extends In
  ? DeepReadonly<Out>
  : In extends readonly (infer Item)[]
    ? readonly BodyInput<Item, Extract<Out, readonly unknown[]>[number]>[]
    : In extends object
      ? { readonly [Key in keyof In]: BodyInput<In[Key], Member<Out, Key>> }
      : In;

type Member<Value, Key> = Value extends unknown ? (Key extends keyof Value ? Value[Key] : never) : never;

/**
 * A JSON body. The server parses it with the schema (wrap it in `z.lazy`) and rejects a mismatch with
 * 400 "REQUEST_INVALID". Without a schema the handler receives `unknown`.
 */
export function body<Schema extends ZodMiniType>(
  schema: Schema,
): Argument<BodyInput<input<Schema>, output<Schema>>, output<Schema>>;
export function body<Sent>(): Argument<Sent, unknown>;
export function body(schema?: ZodMiniType): Argument {
  return { in: "body", ...(schema && { schema }) };
}

/** Lets the client give a body's `files` as a blob that holds their JSON, which another thread has written. */
export const withEncodedFiles = <Sent extends { readonly files: unknown }, Received>(
  argument: Argument<Sent, Received>,
): Argument<WithEncodedFiles<Sent>, Received> => argument;

export type WithEncodedFiles<Body extends { readonly files: unknown }> = Omit<Body, "files"> & {
  readonly files: Body["files"] | Blob;
};

/** A body that the handler receives as bytes: JSON to pass on, or a file that the host sends by plain HTTP. */
export const unparsedBody: Argument<object, Uint8Array> = { in: "body", unparsed: true };

/** A body that the handler reads by itself, as it arrives: a file that the host sends by plain HTTP. */
export const streamedBody: Argument<object, AsyncIterable<Uint8Array>> = { in: "body", unparsed: "stream" };

/** Where the request names its workspace. "header" is the client's `workspaceId` option. */
export type WorkspaceSource = "arguments" | "body" | "header";

export interface Operation<
  Route extends string = string,
  List extends readonly OperationArgument[] = readonly OperationArgument[],
  Result = unknown,
  Access extends "public" | "account" | "workspace" = "public" | "account" | "workspace",
> {
  readonly method: Method;
  readonly path: string;
  readonly arguments: List;
  readonly access: Access;
  readonly workspaceSource: WorkspaceSource;
  readonly minimumRole: WorkspaceRole;
  readonly checksTenant: boolean;
  /** The scope that a personal token needs. Without one, personal tokens are refused. */
  readonly tokenScope?: PersonalTokenScope | "ANY";
  /** The client gives it an idempotency key when the caller doesn't. */
  readonly isCreation?: true;
  /** Its input or response may hold a secret, so the server keeps nothing readable of either for a retry. */
  readonly isConfidential?: true;
  readonly timeoutMs: number;
  readonly maxBodyBytes: number;
  /** Never set: carries the types. */
  readonly types?: { readonly route: Route; readonly result: Result };
}

/** What a client reads. Programs that only call operations are built with nothing else of them. */
export type CalledOperation = Pick<
  Operation,
  "method" | "path" | "arguments" | "access" | "isCreation" | "timeoutMs"
>;

interface OperationBuilder<
  Route extends string,
  List extends readonly OperationArgument[],
  Result,
  Access extends Operation["access"],
> extends Operation<Route, List, Result, Access> {
  returns<Next>(): OperationBuilder<Route, List, Next, Access>;
  /** Needs no access token. */
  public(): OperationBuilder<Route, List, Result, "public">;
  /** The least role in the workspace that may call it. */
  role(minimumRole: WorkspaceRole): this;
  /** Workspace-scoped, though no argument names the workspace. */
  workspaceFrom(source: "body" | "header"): OperationBuilder<Route, List, Result, "workspace">;
  /** The "tenantId" argument may differ from the workspace's tenant; the handler checks it. */
  anyTenant(): this;
  allowPersonalTokens(scope: PersonalTokenScope | "ANY"): this;
  /** Its response is stored for a while, so it must hold no secret unless the operation is `confidential`. */
  creates(): this;
  confidential(): this;
  timeout(milliseconds: number): this;
  maxBody(bytes: number): this;
}

export const DEFAULT_TIMEOUT_MS = 30_000;
const DEFAULT_MAX_BODY_BYTES = 1024 * 1024;

/** Shared by all operations: the host declares hundreds of them while it starts. */
const builder = {
  returns(this: Operation) {
    return this;
  },
  public(this: Operation) {
    return derive(this, { access: "public" });
  },
  role(this: Operation, minimumRole: WorkspaceRole) {
    if (this.access !== "workspace") throw new Error(`${this.path} has a role but names no workspace.`);
    return derive(this, { minimumRole });
  },
  workspaceFrom(this: Operation, workspaceSource: WorkspaceSource) {
    return derive(this, { access: "workspace", workspaceSource });
  },
  anyTenant(this: Operation) {
    return derive(this, { checksTenant: false });
  },
  allowPersonalTokens(this: Operation, tokenScope: PersonalTokenScope | "ANY") {
    return derive(this, { tokenScope });
  },
  creates(this: Operation) {
    return derive(this, { isCreation: true });
  },
  confidential(this: Operation) {
    return derive(this, { isConfidential: true });
  },
  timeout(this: Operation, timeoutMs: number) {
    return derive(this, { timeoutMs });
  },
  maxBody(this: Operation, maxBodyBytes: number) {
    return derive(this, { maxBodyBytes });
  },
};

const derive = (base: Operation, change?: Partial<Operation>): unknown =>
  Object.assign(Object.create(builder), base, change);

export function operation<const Path extends Route, const List extends readonly OperationArgument[]>(
  route: Path,
  ...list: List
): OperationBuilder<Path, List, void, "workspaceId" extends List[number] ? "workspace" : "account"> {
  const [method, path] = route.split(" ") as [Method, string];
  return derive({
    method,
    path,
    arguments: list,
    access: list.includes("workspaceId") ? "workspace" : "account",
    workspaceSource: "arguments",
    minimumRole: method === "GET" ? "VIEWER" : "MEMBER",
    checksTenant: list.includes("tenantId"),
    timeoutMs: DEFAULT_TIMEOUT_MS,
    maxBodyBytes: DEFAULT_MAX_BODY_BYTES,
  }) as never;
}

/** An operation of a client that is bound to a workspace, which it names in a header. */
export const boundOperation = <const Path extends Route, const List extends readonly OperationArgument[]>(
  route: Path,
  ...list: List
) => operation(route, ...list).workspaceFrom("header");

export type OperationTable = Readonly<Record<string, Operation>>;

type Intersection<Union> = (Union extends unknown ? (value: Union) => void : never) extends (
  value: infer All,
) => void
  ? All
  : never;

/** Merges tables. A spread would let one operation silently replace another of the same name. */
export function mergeOperations<Tables extends Readonly<Record<string, OperationTable>>>(
  tables: Tables,
): Intersection<Tables[keyof Tables]> {
  const merged: Record<string, Operation> = {};
  for (const [name, declared] of Object.values(tables).flatMap((table) => Object.entries(table))) {
    if (Object.hasOwn(merged, name)) throw new Error(`The operation ${name} is declared twice.`);
    merged[name] = declared;
  }
  return merged as never;
}

export interface CallOptions {
  /** Aborts the call, which then rejects with the signal's reason. */
  readonly signal?: AbortSignal | undefined;
  /** Overrides the operation's timeout. */
  readonly timeoutMs?: number;
  /** Parses a successful response that may be too large to parse on the caller's thread. */
  readonly parseJson?: ((body: Blob) => Promise<unknown>) | undefined;
}

export type SentValues<List extends readonly OperationArgument[], Route extends string> = {
  -readonly [Index in keyof List]: List[Index] extends string
    ? Route extends `${string}{${List[Index]}}${string}`
      ? string
      : string | number | boolean | undefined
    : List[Index] extends Argument<infer Sent>
      ? Sent
      : never;
};

/** What a client that is bound to a workspace fills in. */
export type FilledArgument = "tenantId" | "workspaceId";

export type OwnValues<List, Route extends string> = List extends readonly [
  infer First extends OperationArgument,
  ...infer Rest,
]
  ? First extends FilledArgument
    ? OwnValues<Rest, Route>
    : [...SentValues<[First], Route>, ...OwnValues<Rest, Route>]
  : [];

export type ReceivedValues<List extends readonly OperationArgument[]> = {
  -readonly [Index in keyof List]: List[Index] extends string
    ? string
    : List[Index] extends Argument<unknown, infer Received>
      ? Received
      : never;
};

/** A table's operations as methods. */
export type OperationClient<Table> = {
  readonly [Name in keyof Table]: Table[Name] extends Operation<
    infer Route,
    infer List,
    infer Result,
    infer Access
  >
    ? (
        ...values: Access extends "public"
          ? [...SentValues<List, Route>, options?: CallOptions]
          : [...SentValues<List, Route>, accessToken: string, options?: CallOptions]
      ) => Promise<Result>
    : never;
};
