/**
 * Built-ins captured before the page's scripts ran. Any call that could leak the host transport to a script,
 * such as the socket as `this` or the connection key as an argument, goes through these.
 */
const { apply } = Reflect;

interface Class<Instance> {
  readonly prototype: Instance;
}

type Call<Method> = Method extends (...values: infer Values) => infer Result
  ? (...values: Values) => Result
  : never;

/** A method that takes its object as first argument. */
export function pristine<Instance, Name extends keyof Instance>({ prototype }: Class<Instance>, name: Name) {
  const method = prototype[name] as () => unknown;
  return (self: Instance, ...values: Parameters<Call<Instance[Name]>>): ReturnType<Call<Instance[Name]>> =>
    apply(method, self, values) as ReturnType<Call<Instance[Name]>>;
}

export function pristineGetter<Instance extends object, Name extends keyof Instance>(
  { prototype }: Class<Instance>,
  name: Name,
) {
  const { get } = Object.getOwnPropertyDescriptor(prototype, name) as { readonly get: () => Instance[Name] };
  return (self: Instance): Instance[Name] => apply(get, self, []);
}
