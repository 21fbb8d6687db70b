import {
  payloadReader,
  type HandlerResult,
  type Request,
  type RequestGroup,
} from "../shared/ipc/contract.ts";
import { Lazy } from "../shared/async/lazy.ts";
import type { SerialQueue } from "../shared/async/serialQueue.ts";
import type { DesktopShellDependencies } from "./dependencies.ts";

/**
 * Binds requests to the services that handle them. Most need no entry, because the service has a method
 * with the request's name and signature. A `Lazy` service is loaded by its first request.
 *
 *     export const notesRows = requestRows(notesRequests, "notes", {
 *       load: "loadNotes",
 *       rename: (notes) => (workspaceId, noteId, title) => notes.update(workspaceId, noteId, { title }),
 *     });
 *
 * The rows are listed in `domains.ts`, the request group in `shared/ipc/groups.ts`.
 */

export type RequestHandler = (payload: unknown) => Promise<unknown>;

/** What a row may need besides its own service. */
export interface RequestContext {
  readonly dependencies: DesktopShellDependencies;
  /** Serializes account and workspace changes. */
  readonly serializeWorkspaceLifecycle: SerialQueue;
  /** Invokes another request on behalf of the same caller. */
  readonly invoke: (channel: string, payload: unknown) => Promise<unknown>;
}

export interface RequestRow {
  readonly channel: string;
  /** The dependency key that start-up must fill for this row. */
  readonly service?: ServiceKey;
  readonly sessionIndependent?: boolean;
  readonly handler: (context: RequestContext) => RequestHandler;
}

/** For rows whose results do not belong to whoever is signed in, and so outlive a change of login. */
export const sessionIndependent = (rows: readonly RequestRow[]): readonly RequestRow[] =>
  rows.map((row) => ({ ...row, sessionIndependent: true }));

type ServiceKey = keyof DesktopShellDependencies;
type Guard<Service> = (dependencies: DesktopShellDependencies) => Service;
type Loaded<Service> = Service extends Lazy<infer Value> ? Value : Awaited<Service>;
type ServiceOf<Source> = Source extends ServiceKey
  ? Loaded<NonNullable<DesktopShellDependencies[Source]>>
  : Source extends Guard<infer Service>
    ? Loaded<Service>
    : never;

/** The service's methods whose signature fits the request. */
type MatchingMethods<Service, Spec> = {
  [Name in keyof Service]: NonNullable<Service[Name]> extends HandlerResult<Spec> ? Name : never;
}[keyof Service];

/** A method's name, or a function that runs once the service is found and before the fields are read. */
type Call<Service, Spec> =
  | MatchingMethods<Service, Spec>
  | ((service: Service, context: RequestContext) => HandlerResult<Spec>);

/** `serialized` waits for earlier account and workspace changes, and holds up later ones. */
type Row<Service, Spec> = Call<Service, Spec> | { readonly serialized: Call<Service, Spec> };

type DirectMethods<Requests, Service> = {
  [Method in keyof Requests]: Method extends MatchingMethods<Service, Requests[Method]> ? Method : never;
}[keyof Requests];

type Rows<Requests, Service> = {
  readonly [Method in Exclude<keyof Requests, DirectMethods<Requests, Service>>]: Row<
    Service,
    Requests[Method]
  >;
} & { readonly [Method in DirectMethods<Requests, Service>]?: Row<Service, Requests[Method]> };

/** Optional when the service has a fitting method for every request. */
type Differing<All> = Record<never, never> extends All ? [rows?: All] : [rows: All];

export function unavailable(): never {
  throw new Error("IPC_CAPABILITY_UNAVAILABLE");
}

/** The service under a key; start-up may not have wired it, which fails only what needs it. */
export function requireService<Key extends ServiceKey>(
  dependencies: DesktopShellDependencies,
  key: Key,
): NonNullable<DesktopShellDependencies[Key]> {
  return dependencies[key] ?? unavailable();
}

type AnyMethod = (...values: readonly unknown[]) => unknown;
type AnyService = Readonly<Record<string, AnyMethod | undefined>>;
type AnyGuard = Guard<AnyService | Lazy<AnyService> | Promise<AnyService>>;
type AnyCall = string | ((service: AnyService, context: RequestContext) => AnyMethod);
type AnyRow = AnyCall | { readonly serialized: AnyCall };

function requestHandler(
  spec: Request,
  guard: AnyGuard,
  row: AnyRow,
  context: RequestContext,
): RequestHandler {
  const reader = payloadReader(spec);
  const serialized = typeof row === "object";
  const call = serialized ? row.serialized : row;
  return async (payload) => {
    const values: unknown[] = [];
    reader.check(payload);
    reader.read(payload, values, true);
    const runHandler = async () => {
      const found = guard(context.dependencies);
      const pending = found instanceof Lazy ? found.load() : found;
      const service = pending instanceof Promise ? await pending : pending;
      const method = (typeof call === "string" ? service[call] : call(service, context)) ?? unavailable();
      reader.read(payload, values, false);
      return method.apply(service, values);
    };
    return serialized ? context.serializeWorkspaceLifecycle(runHandler) : runHandler();
  };
}

/** The rows of one group. `source` is the key of its service, or a function that finds it. */
export function requestRows<Requests, Source extends ServiceKey | Guard<unknown>>(
  group: RequestGroup<Requests>,
  source: Source,
  ...[rows]: Differing<Rows<Requests, ServiceOf<Source>>>
): readonly RequestRow[] {
  const guard = (typeof source === "function" ? source : (all) => requireService(all, source)) as AnyGuard;
  return (Object.keys(group.requests as object) as (keyof Requests & string)[]).map((method) => ({
    channel: group.channel(method),
    ...(typeof source === "string" && { service: source as ServiceKey }),
    handler: (context) =>
      requestHandler(
        group.requests[method] as Request,
        guard,
        (rows as Readonly<Record<string, AnyRow>> | undefined)?.[method] ?? method,
        context,
      ),
  }));
}
