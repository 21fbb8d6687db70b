/*
 * Runs the calls that a page's scripts make on the objects registered with `add`. `offer` creates
 * the link; from then on each message goes to `#receive`, which passes shell messages on, ends
 * returned functions, or finds and runs a method. `#answer` and `#fail` send the outcome back
 * under the call's id, and callbacks among the arguments send theirs under the same id.
 */
import { Link, writeLinked, type LinkMessage } from "../link.ts";

type Method = (...values: unknown[]) => unknown;

/** The bridge's end of what it exposes: the page's scripts can call these methods, and nothing else. */
export class ExposedApi {
  readonly #apis = new Map<string, object>();
  /** The functions that calls returned, by the call. */
  readonly #functions = new Map<string, () => unknown>();
  readonly #receiveForShell: (name: string, value: unknown) => void;
  readonly #textOf: (value: unknown) => string | undefined;
  /**
   * Undefined until `offer`; whatever is sent before then is dropped.
   */
  #link: Link | undefined;

  /** `textOf` finds the text from which a value of the host's was read. */
  constructor(
    receiveForShell: (name: string, value: unknown) => void,
    textOf: (value: unknown) => string | undefined,
  ) {
    this.#receiveForShell = receiveForShell;
    this.#textOf = textOf;
  }

  add(name: string, api: object): void {
    this.#apis.set(name, api);
  }

  /** The page waits for the link, or its script asks for it before all others of the page. */
  offer(linkName: string): void {
    const events = new MessageChannel().port1;
    const { port1, port2 } = new MessageChannel();
    this.#link = new Link(events, port1, "bridge", (message) => this.#receive(message));
    const give = () => {
      // A focus event's `relatedTarget` accepts any event target, so it can carry a port. The
      // order is fixed: first `events`, then `port2`.
      for (const relatedTarget of [events, port2]) {
        dispatchEvent(new FocusEvent(linkName, { relatedTarget }));
      }
    };
    addEventListener(`${linkName} wanted`, give, { once: true });
    give();
  }

  #receive({ kind, id, name, files, value }: LinkMessage): void {
    if (kind === "shell") this.#receiveForShell(name, value);
    if (kind === "end") {
      this.#functions.get(id)?.();
      this.#functions.delete(id);
    }
    if (kind !== "call") return;
    // The name holds a path and one letter per argument: with "docs.open fc", argument 0 is the
    // next file and argument 1 becomes a callback.
    const [path = "", kinds = ""] = name.split(" ");
    const call = (values: unknown[]) => {
      const remaining = [...files];
      const given = values.map((each, index) => {
        if (kinds[index] === "f") return remaining.shift();
        if (kinds[index] === "c") return this.#callback(id, index);
        // Whoever reads it fails as if it had crossed.
        return kinds[index] === "x" ? Symbol("argument") : each;
      });
      // The method is called apart from its object, so `this` does not refer to that object unless
      // the method is bound.
      return this.#find(path)(...given);
    };
    try {
      // Arguments may still be on their way; the call is then answered as a promise, and an error
      // in it rejects instead of throwing.
      this.#answer(id, value instanceof Promise ? value.then(call) : call(value as unknown[]));
    } catch (error) {
      this.#fail("throw", id, error);
    }
  }

  #answer(id: string, result: unknown): void {
    if (typeof result === "function") {
      // Kept before the page hears of it, so that "end" finds it.
      this.#functions.set(id, result as () => unknown);
      this.#post("function", id);
    } else if (result instanceof Promise) {
      this.#post("promise", id);
      result
        .then((value) => this.#post("resolve", id, "", value))
        .catch((error: unknown) => this.#fail("reject", id, error));
    } else this.#post("return", id, "", result);
  }

  #callback(id: string, index: number): Method {
    return (...values) => {
      const text = values.length === 1 ? this.#textOf(values[0]) : undefined;
      // The values travel as an array, so the known text of a single value is put in brackets:
      // {"a":1} becomes [{"a":1}].
      this.#link?.send(writeLinked("notify", id, String(index), values, text && `[${text}]`));
    };
  }

  #fail(kind: "throw" | "reject", id: string, error: unknown): void {
    const failure =
      error instanceof Error
        ? { message: error.message, fields: Object.assign({}, error) }
        : { thrown: error };
    try {
      this.#post(kind, id, "", failure);
    } catch {
      this.#post(kind, id, "", { message: String(error) });
    }
  }

  #post(kind: LinkMessage["kind"], id: string, name = "", value?: unknown): void {
    this.#link?.send(writeLinked(kind, id, name, value, this.#textOf(value)));
  }

  /** Own members only: the path comes from the page. */
  #find(path: string): Method {
    const [name = "", ...members] = path.split(".");
    let found: unknown = this.#apis.get(name);
    for (const member of members) {
      found =
        typeof found === "object" && found !== null && Object.hasOwn(found, member)
          ? (found as Record<string, unknown>)[member]
          : undefined;
    }
    if (typeof found !== "function") throw new TypeError(`${path} is not a function`);
    return found as Method;
  }
}
