/**
 * Domains meet at each other's `services.ts`. It exports plain functions, or a key like this one where
 * importing the code would make a cycle or another domain is to provide it:
 *
 *     export const notifier = serviceKey<Notifier>("notifier");             // in a small file of its own
 *     provides: [provide(notifier, (plane) => new InboxNotifier(plane))],   // in the offering module
 *     plane.service(notifier).notify(…);                                    // in a handler of any module
 *
 * A key that many modules provide is an extension point: `plane.services(key)` returns all of them.
 */

export interface ServiceKey<Service> {
  readonly name: string;
  /** Never set: carries the type. */
  readonly type?: Service;
}

export const serviceKey = <Service>(name: string): ServiceKey<Service> => ({ name });

export interface Provider<Context> {
  readonly key: ServiceKey<unknown>;
  readonly create: (context: Context) => unknown;
}

export interface ServiceLookup {
  /** The service of the one module that provides it, created on first use. */
  readonly service: <Service>(key: ServiceKey<Service>) => Service;
  /** The services of all modules that provide it, possibly none. */
  readonly services: <Service>(key: ServiceKey<Service>) => readonly Service[];
}

export const provide = <Service, Context>(
  key: ServiceKey<Service>,
  create: (context: Context) => NoInfer<Service>,
): Provider<Context> => ({ key, create });

export function createServiceLookup<Context>(
  providers: readonly Provider<Context>[],
  context: () => Context,
): ServiceLookup {
  const byKey = Map.groupBy(providers, ({ key }) => key);
  const created = new Map<ServiceKey<unknown>, readonly unknown[]>();
  const services = <Service>(key: ServiceKey<Service>) => {
    const all = created.get(key) ?? (byKey.get(key) ?? []).map(({ create }) => create(context()));
    created.set(key, all);
    return all as readonly Service[];
  };
  return {
    services,
    service: <Service>(key: ServiceKey<Service>) => {
      const all = services(key);
      if (all.length !== 1) throw new Error(`${all.length} modules provide ${key.name}; expected one.`);
      return all[0] as Service;
    },
  };
}
