import { act } from "react";
import type { DesktopBridgeApi } from "../../bridge/api.ts";

type DeepPartial<Value> = Value extends object
  ? { readonly [Key in keyof Value]?: DeepPartial<Value[Key]> }
  : Value;

/** A fake may return synchronously, and with only the fields that the screen reads. */
type FakeMethod<Method> = Method extends (...values: infer Values) => infer Result
  ? (...values: Values) => DeepPartial<Awaited<Result>> | Promise<DeepPartial<Awaited<Result>>>
  : never;

type Fakes = {
  readonly [Group in keyof DesktopBridgeApi]?: {
    readonly [Name in keyof DesktopBridgeApi[Group]]?: FakeMethod<DesktopBridgeApi[Group][Name]>;
  };
};

type Listener = (...values: unknown[]) => void;

export interface FakeBridge {
  readonly bridge: DesktopBridgeApi;
  /** Delivers a push: `await emit(bridge.workbench.onChanged, change)`. */
  readonly emit: <Values extends unknown[]>(
    subscribe: (listener: (...values: Values) => void) => unknown,
    ...values: NoInfer<Values>
  ) => Promise<void>;
}

/** An object whose members are created on first use and then keep their identity. */
function lazyMembers(create: (name: string) => unknown): object {
  return new Proxy<Record<string | symbol, unknown>>(
    {},
    { get: (members, name) => (typeof name === "string" ? (members[name] ??= create(name)) : undefined) },
  );
}

/** A bridge with the given methods. Any other request rejects, and every `on…` method subscribes. */
export function fakeBridge(fakes: Fakes = {}): FakeBridge {
  const listeners = new Map<unknown, Set<Listener>>();
  const createSubscription = () => {
    const own = new Set<Listener>();
    const subscribe = (listener: Listener) => {
      own.add(listener);
      return () => void own.delete(listener);
    };
    listeners.set(subscribe, own);
    return subscribe;
  };
  const createRequest =
    (group: string, name: string) =>
    async (...values: unknown[]) => {
      const fake = (fakes as Record<string, Record<string, (...values: unknown[]) => unknown>>)[group]?.[
        name
      ];
      if (!fake) throw new Error(`BRIDGE_METHOD_NOT_FAKED:${group}.${name}`);
      return fake(...values);
    };
  const bridge = lazyMembers((group) =>
    lazyMembers((name) => (/^on[A-Z]/.test(name) ? createSubscription() : createRequest(group, name))),
  );
  return {
    bridge: bridge as DesktopBridgeApi,
    emit: (subscribe, ...values) =>
      act(async () => listeners.get(subscribe)?.forEach((listener) => listener(...values))),
  };
}
