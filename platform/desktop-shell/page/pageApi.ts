import type { ExposedMembers } from "../page.ts";
import { pristine, pristineGetter } from "./builtins.ts";
import { Link, writeCall, writeLinked, type LinkMessage } from "./link.ts";

type Callback = (...values: unknown[]) => unknown;

interface Call {
  readonly callbacks: readonly unknown[];
  /** What the bridge answered at once. */
  outcome?: () => unknown;
  /** Whether more will come. */
  open?: boolean;
  resolve?: (value: unknown) => void;
  reject?: (error: unknown) => void;
}

const listen = pristine(EventTarget, "addEventListener");
const dispatch = pristine(EventTarget, "dispatchEvent");
const endOf = pristineGetter(FocusEvent, "relatedTarget");

/**
 * The page's end of what the bridge exposes. It exists before any script of the page runs; in a window's
 * first page the bridge comes a moment later, and calls wait for it.
 */
export class PageApi {
  #link: Link | undefined;
  #waiting: (() => void)[] = [];
  readonly #calls = { __proto__: null } as unknown as Record<string, Call>;
  #lastId = 0;

  /** `linkName` is known only to the shell's scripts, so that no other can take the bridge's place. */
  constructor(linkName: string) {
    let events: EventTarget | undefined;
    listen(window, linkName, (event) => {
      const end = endOf(event as FocusEvent) as MessagePort;
      if (events) this.#connect(new Link(events, end, "page", (message) => this.#receive(message)));
      events = end;
    });
    dispatch(window, new Event(`${linkName} wanted`));
  }

  expose(name: string, members: ExposedMembers): void {
    Object.defineProperty(globalThis, name, { value: this.#object(members, name), enumerable: true });
  }

  /** To the shell's script in the bridge's context. */
  send(name: string, value: unknown): void {
    this.#whenLinked(() => this.#link?.send(writeLinked("shell", "", name, value)));
  }

  #object(members: ExposedMembers, path: string): object {
    const entries = Object.entries(members).map(([name, member]) => [
      name,
      typeof member === "object"
        ? this.#object(member, `${path}.${name}`)
        : (...values: unknown[]) => this.#call(`${path}.${name}`, member, values),
    ]);
    return Object.freeze(Object.fromEntries(entries));
  }

  #call(path: string, member: "promise" | "value", values: readonly unknown[]): unknown {
    const id = `${(this.#lastId += 1)}`;
    const message = writeCall(id, path, values);
    const listens = values.some(isFunction);
    const call: Call = { callbacks: listens ? values : [] };
    const ask = () => {
      this.#calls[id] = call;
      this.#link?.send(message);
      if (!call.open) delete this.#calls[id];
      return call.outcome?.();
    };
    const send = () => {
      const answer = ask();
      if (call.outcome || listens || member === "value") return answer;
      // The bridge answers nothing while the page stands still for a debugger, as when dropped files are looked up.
      return new Promise((resolve) => setTimeout(resolve)).then(() => {
        const late = ask();
        if (!call.outcome) throw new Error("HOST_GONE");
        return late;
      });
    };
    if (this.#link) return send();
    if (member === "value") return undefined;
    if (!listens) {
      const linked = new Promise<void>((resolve) => this.#whenLinked(resolve));
      return linked.then(send);
    }
    let end: unknown;
    let ended = false;
    this.#whenLinked(() => {
      if (!ended) end = send();
    });
    return () => {
      ended = true;
      if (typeof end === "function") end();
    };
  }

  #connect(link: Link): void {
    this.#link = link;
    const waiting = this.#waiting;
    this.#waiting = [];
    for (const act of waiting) act();
  }

  #whenLinked(act: () => void): void {
    if (this.#link) act();
    else this.#waiting[this.#waiting.length] = act;
  }

  #receive({ kind, id, name, value }: LinkMessage): void {
    const call = this.#calls[id];
    if (!call) return;
    switch (kind) {
      case "return":
        call.outcome = () => value;
        break;
      case "throw":
        call.outcome = () => {
          throw failureOf(value);
        };
        break;
      case "function":
        call.open = true;
        call.outcome = () => () => {
          delete this.#calls[id];
          this.#link?.send(writeLinked("end", id));
        };
        break;
      case "promise": {
        const promise = new Promise((resolve, reject) => {
          call.resolve = resolve;
          call.reject = reject;
        });
        call.open = true;
        call.outcome = () => promise;
        break;
      }
      case "resolve":
        delete this.#calls[id];
        call.resolve?.(value);
        break;
      case "reject":
        delete this.#calls[id];
        call.reject?.(failureOf(value));
        break;
      case "notify":
        void this.#notify(id, Number(name), value);
        break;
      case "call":
      case "end":
      case "shell":
    }
  }

  async #notify(id: string, index: number, value: unknown): Promise<void> {
    const values = (value instanceof Promise ? await value : value) as unknown[];
    try {
      // The page may have ended it while large buffers were on their way.
      (this.#calls[id]?.callbacks[index] as Callback | undefined)?.(...values);
    } catch (error) {
      reportError(error);
    }
  }
}

const isFunction = (value: unknown) => typeof value === "function";

/** A thrown error crosses as its message and plain fields, anything else as it is. */
function failureOf(value: unknown): unknown {
  const { message, fields, thrown } = value as { message?: string; fields?: object; thrown?: unknown };
  return message === undefined ? thrown : Object.assign(new Error(message), fields);
}
