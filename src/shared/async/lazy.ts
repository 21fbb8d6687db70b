/**
 * A value that is built on first use, usually with its code behind an `import()`. A failed load is
 * retried by the next caller.
 */
export class Lazy<Value> {
  readonly #create: () => Value | Promise<Value>;
  #loading: Promise<Value> | undefined;
  #current: Value | undefined;

  constructor(create: () => Value | Promise<Value>) {
    this.#create = create;
  }

  load(): Promise<Value> {
    this.#loading ??= Promise.resolve()
      .then(this.#create)
      .then(
        (value) => (this.#current = value),
        (error: unknown) => {
          this.#loading = undefined;
          throw error;
        },
      );
    return this.#loading;
  }

  /** The value once it has been built; never starts a load. */
  get current(): Value | undefined {
    return this.#current;
  }

  /** For quit steps and identity followers: waits for a load in progress, but never starts one. */
  async ifLoaded<Result>(use: (value: Value) => Result): Promise<Awaited<Result> | undefined> {
    const value = await this.#loading?.catch(() => undefined);
    return value === undefined ? undefined : await use(value);
  }
}

export const lazy = <Value>(create: () => Value | Promise<Value>): Lazy<Value> => new Lazy(create);
