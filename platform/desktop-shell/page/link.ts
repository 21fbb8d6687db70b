import { decode, encode, encodeAnswer, longStrings } from "../transport/codec.ts";
import { readMessage, writeMessage } from "../transport/message.ts";
import { pristine, pristineGetter } from "./builtins.ts";

/**
 * The page's own script context and the bridge's share the page's DOM objects and nothing else. One of these,
 * a message port, links them. Messages cross at once, as events at the port. Strings belong to all contexts
 * and cost nothing, whatever their length, while everything else would be copied slowly: so records cross as
 * text, files as the data of an event, and large buffers change hands through the port.
 */

/**
 * The page sends `call`, `end` for the function that a call returned, and `shell` for the shell's script in
 * the other context. The bridge answers a call at once, with one of `return`, `throw`, `promise` and `function`.
 */
export type LinkKind =
  | "call"
  | "end"
  | "shell"
  | "return"
  | "throw"
  | "promise"
  | "function"
  | "resolve"
  | "reject"
  | "notify";

export interface LinkMessage {
  readonly kind: LinkKind;
  readonly id: string;
  readonly name: string;
  readonly files: readonly File[];
  /** A promise while large buffers are on their way. */
  readonly value: unknown;
}

type Parts = readonly Uint8Array<ArrayBuffer>[];

/** A message as it crosses. It no longer changes with the values that it was written from. */
export interface WrittenMessage {
  readonly text: string;
  readonly longStrings: readonly string[];
  readonly parts: Parts;
  readonly files: readonly File[];
}

const Detail = CustomEvent;
const FileEvent = BlobEvent;
const listen = pristine(EventTarget, "addEventListener");
const dispatch = pristine(EventTarget, "dispatchEvent");
const detailOf = pristineGetter(CustomEvent, "detail");
const fileOf = pristineGetter(BlobEvent, "data");
const dataOf = pristineGetter(MessageEvent, "data");
const start = pristine(MessagePort, "start");
const transfer = pristine(MessagePort, "postMessage");

/** Without a prototype, whose fields a script of the page could define. */
const bare = <Fields extends object>(fields: Fields): Fields => ({ __proto__: null, ...fields });

/** One end of the link. */
export class Link {
  readonly #events: EventTarget;
  readonly #port: MessagePort;
  readonly #end: string;
  /** What has crossed ahead of its message. */
  #longStrings: string[] = [];
  #files: File[] = [];
  #awaited: ((parts: Parts) => void)[] = [];

  /** `events` is the same object at both ends, `port` this end's own. */
  constructor(
    events: EventTarget,
    port: MessagePort,
    end: "page" | "bridge",
    receive: (message: LinkMessage) => void,
  ) {
    this.#events = events;
    this.#port = port;
    this.#end = end;
    const other = end === "page" ? "bridge" : "page";
    listen(events, other, (event) => receive(this.#read(detailOf(event as CustomEvent) as string)));
    listen(events, `${other} string`, (event) => {
      this.#longStrings = [...this.#longStrings, detailOf(event as CustomEvent) as string];
    });
    listen(events, `${other} file`, (event) => {
      this.#files = [...this.#files, fileOf(event as BlobEvent) as File];
    });
    listen(port, "message", (event) => {
      const [next, ...others] = this.#awaited;
      this.#awaited = others;
      next?.(dataOf(event as MessageEvent) as Parts);
    });
    start(port);
  }

  send({ text, longStrings: strings, parts, files }: WrittenMessage): void {
    for (const string of strings) this.#dispatch(" string", string);
    for (const data of files) dispatch(this.#events, new FileEvent(`${this.#end} file`, bare({ data })));
    this.#dispatch("", text);
    if (parts.length === 0) return;
    transfer(this.#port, parts, { transfer: parts.map(({ buffer }) => buffer) });
  }

  #dispatch(suffix: string, detail: string): void {
    dispatch(this.#events, new Detail(this.#end + suffix, bare({ detail })));
  }

  #read(text: string): LinkMessage {
    const { kind, id, name, body } = readMessage(text);
    const known = this.#longStrings;
    const files = this.#files;
    this.#longStrings = [];
    this.#files = [];
    const decoded = decode(body);
    const value =
      decoded.sizes.length === 0
        ? decoded.finish([], known)
        : new Promise<Parts>((resolve) => {
            this.#awaited = [...this.#awaited, resolve];
          }).then((parts) => decoded.finish(parts, known));
    return { kind: kind as LinkKind, id, name, files, value };
  }
}

/** How an argument crosses: as a value, as a file, as a function to call back, or not at all. */
export type ArgumentKind = "v" | "f" | "c" | "x";

function kindOf(value: unknown): ArgumentKind {
  if (typeof value === "function") return "c";
  return value instanceof File ? "f" : "v";
}

export function writeCall(id: string, path: string, values: readonly unknown[]): WrittenMessage {
  const kinds = values.map(kindOf);
  const files = values.filter((value): value is File => value instanceof File);
  const plain = values.map((value, index) => (kinds[index] === "v" ? value : undefined));
  try {
    return writeArguments(id, path, kinds, plain, files);
  } catch {
    // A handler may be given more than it reads, such as an event: the bridge sees whether that matters.
    const copied = kinds.map((kind, index) => (kind === "v" && !isWritable(plain[index]) ? "x" : kind));
    const writable = plain.map((value, index) => (copied[index] === "x" ? undefined : value));
    return writeArguments(id, path, copied, writable, files);
  }
}

function isWritable(value: unknown): boolean {
  try {
    encode(value);
    return true;
  } catch {
    return false;
  }
}

function writeArguments(
  id: string,
  path: string,
  kinds: readonly ArgumentKind[],
  values: readonly unknown[],
  files: readonly File[],
): WrittenMessage {
  const strings = [values, ...values].flatMap(longStrings);
  const { text, parts } = encodeAnswer(values, strings);
  // The page may change its buffers as soon as the call returns.
  const copies = parts.map((part) => part.slice());
  const name = `${path} ${kinds.join("")}`;
  return { text: writeMessage("call", id, name, text), longStrings: strings, parts: copies, files };
}

/**
 * Any other message; its sender doesn't use the value's buffers afterwards. `known`: the value as text, where
 * there is one already.
 */
export function writeLinked(
  kind: LinkKind,
  id: string,
  name = "",
  value?: unknown,
  known?: string,
): WrittenMessage {
  const strings = longStrings(value);
  // Strings cross for nothing, while the text has to be copied and read again.
  const spared = strings.reduce((length, string) => length + string.length, 0);
  if (known !== undefined && 2 * spared < known.length) {
    return { text: writeMessage(kind, id, name, known), longStrings: [], parts: [], files: [] };
  }
  const { text, parts } = encodeAnswer(value, strings);
  const whole = parts.map((part) => (part.byteLength === part.buffer.byteLength ? part : part.slice()));
  return {
    text: writeMessage(kind, id, name, text),
    longStrings: strings,
    parts: whole as Parts,
    files: [],
  };
}
