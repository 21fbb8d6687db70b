import { checkPayload, readArguments, type Request, type RequestGroup } from "../shared/requests/contract.ts";
import type { DesktopShellDependencies } from "./dependencies.ts";

export type RequestHandler = (payload: unknown) => Promise<unknown>;

type ServiceKey = keyof DesktopShellDependencies;
type Service<Key extends ServiceKey> = NonNullable<DesktopShellDependencies[Key]>;
type Call<Spec> =
  Spec extends Request<infer Arguments, infer Result>
    ? (...values: Arguments) => Result | Promise<Result>
    : never;

/** The services whose method of the request's own name takes its arguments and gives its result. */
type ServingKey<Method extends PropertyKey, Spec> = {
  [Key in ServiceKey]: Service<Key> extends { [Name in Method]?: Call<Spec> }
    ? Method extends keyof Service<Key>
      ? Key
      : never
    : never;
}[ServiceKey];

/** A row that says more than which service answers. */
export interface Row<Spec = never> {
  /** The service that must be there before the fields are read; none when the call tests its own. */
  readonly needs?: ServiceKey;
  /** Reads the fields before it looks for the service. */
  readonly readsFirst?: boolean;
  readonly call: (dependencies: DesktopShellDependencies) => Call<Spec>;
}

export type Rows<Requests> = {
  readonly [Method in keyof Requests]: ServingKey<Method, Requests[Method]> | Row<Requests[Method]>;
};

export interface RequestRow {
  readonly channel: string;
  readonly handler: (dependencies: DesktopShellDependencies) => RequestHandler;
}

function unavailable(): never {
  throw new Error("IPC_CAPABILITY_UNAVAILABLE");
}

/** The service under a key; start-up may not have wired it, which fails only what needs it. */
export function requireService<Key extends ServiceKey>(
  dependencies: DesktopShellDependencies,
  key: Key,
): Service<Key> {
  return (dependencies[key] as Service<Key> | undefined) ?? unavailable();
}

function serviceMethod(dependencies: DesktopShellDependencies, key: ServiceKey, method: string) {
  const service = requireService(dependencies, key) as unknown as Record<
    string,
    ((...values: unknown[]) => unknown) | undefined
  >;
  return service[method]?.bind(service) ?? unavailable();
}

/** Joins a group's channels to the services that answer them. */
export function requestRows<Requests>(
  group: RequestGroup<Requests>,
  rows: Rows<Requests>,
): readonly RequestRow[] {
  return (Object.keys(rows) as (keyof Requests & string)[]).map((method) => {
    const spec = group.requests[method] as Request;
    const given = rows[method] as ServiceKey | Row;
    const row: Row =
      typeof given === "string" ? { call: (all) => serviceMethod(all, given, method) as never } : given;
    return {
      channel: group.channel(method),
      handler: (dependencies) => async (payload) => {
        checkPayload(spec, payload);
        const early = row.readsFirst ? readArguments(spec, payload) : undefined;
        if (row.needs) requireService(dependencies, row.needs);
        const call = row.call(dependencies) as (...values: unknown[]) => unknown;
        return call(...(early ?? readArguments(spec, payload)));
      },
    };
  });
}
