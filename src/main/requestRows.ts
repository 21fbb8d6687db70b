import { payloadReader, type Answer, type Request, type RequestGroup } from "../shared/ipc/contract.ts";
import type { SerialQueue } from "../shared/async/serialQueue.ts";
import type { DesktopShellDependencies } from "./dependencies.ts";

/**
 * Joins requests to the services that answer them. Most need no word: the service has a method of the
 * request's name that takes its arguments and gives its result.
 *
 *     export const notesRows = requestRows(notesRequests, "notes", {
 *       load: "loadNotes",
 *       rename: (notes) => (workspaceId, noteId, title) => notes.update(workspaceId, noteId, { title }),
 *     });
 *
 * The rows go into `requestTable.ts`, the requests into `shared/requests/groups.ts`, which approves them.
 */

export type RequestHandler = (payload: unknown) => Promise<unknown>;

/** What a row may need besides its own service. */
export interface RequestContext {
  readonly dependencies: DesktopShellDependencies;
  /** Makes account and workspace changes one after the other. */
  readonly serializeWorkspaceLifecycle: SerialQueue;
  /** Answers another request on behalf of the same caller. */
  readonly invoke: (channel: string, payload: unknown) => Promise<unknown>;
}

export interface RequestRow {
  readonly channel: string;
  readonly handler: (context: RequestContext) => RequestHandler;
}

type ServiceKey = keyof DesktopShellDependencies;
type Guard<Service> = (dependencies: DesktopShellDependencies) => Service;
type ServiceOf<Source> = Source extends ServiceKey
  ? NonNullable<DesktopShellDependencies[Source]>
  : Source extends Guard<infer Service>
    ? Service
    : never;

/** The service's methods that take the request's arguments and give its result. */
type Answering<Service, Spec> = {
  [Name in keyof Service]: NonNullable<Service[Name]> extends Answer<Spec> ? Name : never;
}[keyof Service];

/** A method's name, or a function that runs once the service is found and before the fields are read. */
type Call<Service, Spec> =
  | Answering<Service, Spec>
  | ((service: Service, context: RequestContext) => Answer<Spec>);

/** `serialized` waits for earlier account and workspace changes, and holds up later ones. */
type Row<Service, Spec> = Call<Service, Spec> | { readonly serialized: Call<Service, Spec> };

type SelfAnswering<Requests, Service> = {
  [Method in keyof Requests]: Method extends Answering<Service, Requests[Method]> ? Method : never;
}[keyof Requests];

type Rows<Requests, Service> = {
  readonly [Method in Exclude<keyof Requests, SelfAnswering<Requests, Service>>]: Row<
    Service,
    Requests[Method]
  >;
} & { readonly [Method in SelfAnswering<Requests, Service>]?: Row<Service, Requests[Method]> };

/** Left out where every request answers itself. */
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
type AnyCall = string | ((service: AnyService, context: RequestContext) => AnyMethod);
type AnyRow = AnyCall | { readonly serialized: AnyCall };

function requestHandler(
  spec: Request,
  guard: Guard<AnyService>,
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
    const answer = async () => {
      const service = guard(context.dependencies);
      const method = (typeof call === "string" ? service[call] : call(service, context)) ?? unavailable();
      reader.read(payload, values, false);
      return method.apply(service, values);
    };
    return serialized ? context.serializeWorkspaceLifecycle(answer) : answer();
  };
}

/** The rows of one group. `source` is the key of its service, or finds a service within another. */
export function requestRows<Requests, Source extends ServiceKey | Guard<unknown>>(
  group: RequestGroup<Requests>,
  source: Source,
  ...[rows]: Differing<Rows<Requests, ServiceOf<Source>>>
): readonly RequestRow[] {
  const guard = (
    typeof source === "function" ? source : (all) => requireService(all, source)
  ) as Guard<AnyService>;
  return (Object.keys(group.requests as object) as (keyof Requests & string)[]).map((method) => ({
    channel: group.channel(method),
    handler: (context) =>
      requestHandler(
        group.requests[method] as Request,
        guard,
        (rows as Readonly<Record<string, AnyRow>> | undefined)?.[method] ?? method,
        context,
      ),
  }));
}
