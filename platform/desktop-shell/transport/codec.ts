/**
 * Serializes values between page and host with structured-clone semantics: undefined is not null, a key may
 * hold undefined, bytes stay bytes. The format is JSON, preceded by a list of corrections for what JSON
 * cannot represent, so that a plain value costs one `JSON.stringify`. Used on both sides: no Node, no DOM.
 */

/** `parts` are the large byte buffers, which are sent out of band. */
export interface Encoded<Part = Uint8Array> {
  readonly text: string;
  readonly parts: readonly Part[];
}

/** A text that becomes bytes only as it is sent. */
export interface TextPart {
  readonly byteLength: number;
  subarray(start: number, end: number): Uint8Array;
}

type Key = string | number;
/** The value to put at the path, replacing the null that the JSON has there. */
type Correction = readonly [kind: string, data: Key | null, ...path: Key[]];

/** Smaller buffers are cheaper inline than on a separate socket. */
const INLINE_BYTES = 32 * 1024;

/** Of a long list, as many take a few milliseconds. */
const ITEMS_AT_ONCE = 100;

/** Above this total length of long strings, a message would hold up the page that writes it. */
const MAX_INLINE_TEXT_LENGTH = 512 * 1024;

const textDecoder = new TextDecoder("utf-16le", { ignoreBOM: true });

/**
 * Browsers take 20 times as long to write a text as UTF-8, unless it is all Latin. Even so, much of it at once
 * would hold up whoever types.
 */
const textPart = (text: string): TextPart => ({
  byteLength: 2 * text.length,
  subarray(start, end) {
    const piece = text.slice(start / 2, end / 2);
    const units = new Uint16Array(piece.length);
    for (let index = 0; index < piece.length; index += 1) units[index] = piece.charCodeAt(index);
    return new Uint8Array(units.buffer);
  },
});

const { isArray } = Array;
const { getPrototypeOf, prototype: plain } = Object;
const { parse, stringify } = JSON;

const typeName = (value: unknown): string => plain.toString.call(value);

function refuse(value: unknown): never {
  throw new DOMException(`${typeName(value)} could not be cloned.`, "DataCloneError");
}

/** The long texts of a request. An answer that repeats one, as after saving it, doesn't send it back. */
export function longStrings(payload: unknown): readonly string[] {
  if (typeof payload !== "object" || payload === null || ArrayBuffer.isView(payload)) return [];
  return Object.values(payload).filter(
    (value): value is string => typeof value === "string" && value.length > INLINE_BYTES,
  );
}

class Encoder<Text extends TextPart = never> {
  readonly corrections: Correction[] = [];
  readonly parts: (Uint8Array | Text)[] = [];
  longStringLength = 0;
  readonly #inlineBytes: number;
  readonly #known: readonly string[];
  readonly #extract: ((text: string) => Text) | undefined;
  readonly #path: Key[] = [];

  /** `extract`: for long strings that are sent beside the message. */
  constructor(inlineBytes: number, known: readonly string[] = [], extract?: (text: string) => Text) {
    this.#inlineBytes = inlineBytes;
    this.#known = known;
    this.#extract = extract;
  }

  /** The value itself if JSON represents it exactly, otherwise a JSON-safe copy. */
  simplify(value: unknown): unknown {
    switch (typeof value) {
      case "string":
        return value.length > INLINE_BYTES ? this.#longString(value) : value;
      case "boolean":
        return value;
      case "number":
        if (Object.is(value, -0)) return this.#correct("number", "-0");
        return Number.isFinite(value) ? value : this.#correct("number", String(value));
      case "undefined":
        return this.#correct("absent", null);
      case "object":
        if (value === null) return value;
        return isArray(value) ? this.#list(value) : this.#object(value);
      case "function":
      case "symbol":
      case "bigint":
        return refuse(value);
    }
  }

  /** A part of a list, each item of it as `simplify` gives it. */
  simplifyItems(list: readonly unknown[], start: number, end: number): readonly unknown[] {
    return Array.from(list.slice(start, end), (item, at) => this.#inside(start + at, item));
  }

  #correct(kind: string, data: Key | null): null {
    this.corrections.push([kind, data, ...this.#path]);
    return null;
  }

  #inside(key: Key, value: unknown): unknown {
    // Strings are the most common values, and need no path.
    if (typeof value === "string" && value.length <= INLINE_BYTES) return value;
    this.#path.push(key);
    const simple = this.simplify(value);
    this.#path.pop();
    return simple;
  }

  #list(list: readonly unknown[]): unknown {
    let copy: unknown[] | undefined;
    for (let index = 0; index < list.length; index += 1) {
      const simple = this.#inside(index, list[index]);
      if (simple !== list[index]) (copy ??= [...list])[index] = simple;
    }
    return copy ?? list;
  }

  #object(value: object): unknown {
    if (value instanceof Uint8Array) return this.#bytes("bytes", value);
    if (value instanceof ArrayBuffer) return this.#bytes("buffer", new Uint8Array(value));
    const prototype = getPrototypeOf(value);
    if (prototype !== plain && prototype !== null) {
      if (value instanceof Date) return this.#correct("date", value.getTime());
      if (typeName(value) !== "[object Object]") refuse(value);
    }
    // A custom prototype could affect serialization, through `toJSON`.
    let copy: Record<string, unknown> | undefined = prototype === plain ? undefined : { ...value };
    for (const key of Object.keys(value)) {
      const field = (value as Record<string, unknown>)[key];
      const simple = this.#inside(key, field);
      if (simple !== field) (copy ??= { ...value })[key] = simple;
    }
    return copy ?? value;
  }

  #longString(text: string): string | null {
    const known = this.#known.indexOf(text);
    if (known >= 0) return this.#correct("known", known);
    this.longStringLength += text.length;
    // Half a surrogate pair would be replaced on arrival.
    if (!this.#extract || !text.isWellFormed()) return text;
    return this.#correct("text", this.parts.push(this.#extract(text)) - 1);
  }

  #bytes(kind: string, bytes: Uint8Array): null {
    if (bytes.byteLength <= this.#inlineBytes) return this.#correct(kind, bytes.toBase64());
    return this.#correct(kind, this.parts.push(bytes) - 1);
  }
}

/** `inlineBytes`: buffers up to this size stay in the text. */
export const encode = (value: unknown, inlineBytes = INLINE_BYTES): Encoded =>
  encodeWith(value, new Encoder(inlineBytes));

/** `known`: the request's long strings, which the page still has. */
export const encodeAnswer = (value: unknown, known: readonly string[]): Encoded =>
  encodeWith(value, new Encoder(INLINE_BYTES, known));

/** Very much text, such as an upload in base64, travels like large buffers, and may be overtaken like them. */
export const encodeRequest = (value: unknown): Encoded<Uint8Array | TextPart> =>
  encodeWith(value, new Encoder(INLINE_BYTES), new Encoder(INLINE_BYTES, [], textPart));

function encodeWith<Text extends TextPart = never>(
  value: unknown,
  encoder: Encoder,
  forMuchText?: Encoder<Text>,
): Encoded<Uint8Array | Text> {
  if (value === undefined) return { text: "", parts: [] };
  let used: Encoder<Text> | Encoder = encoder;
  const text = write(value, () => {
    const simple = encoder.simplify(value);
    if (!forMuchText || encoder.longStringLength <= MAX_INLINE_TEXT_LENGTH) return simple;
    used = forMuchText;
    return used.simplify(value);
  });
  return withCorrections(text, used);
}

/**
 * As `encodeAnswer`, for a long list in which nothing changes any more. `pass` gets the text of a few items at a
 * time, and resolves with what is to be sent for it once other work has had its turn. The texts stay apart, since
 * one of several megabytes takes long to put together.
 */
export async function encodeLongList(
  list: readonly unknown[],
  known: readonly string[],
  pass: (text: string) => Promise<string>,
): Promise<{ readonly texts: readonly string[]; readonly parts: readonly Uint8Array[] }> {
  const encoder = new Encoder(INLINE_BYTES, known);
  const texts: string[] = [];
  for (let start = 0; start < list.length; start += ITEMS_AT_ONCE) {
    const text = write(list, () => encoder.simplifyItems(list, start, start + ITEMS_AT_ONCE));
    texts.push(await pass(`${start === 0 ? "[" : ","}${text.slice(1, -1)}`));
  }
  const { text, parts } = withCorrections("", encoder);
  return { texts: [text, ...texts, "]"], parts };
}

function write(value: unknown, simplify: () => unknown): string {
  try {
    return stringify(simplify());
  } catch (error) {
    // Only a circular reference overflows the stack.
    if (error instanceof RangeError) refuse(value);
    throw error;
  }
}

function withCorrections<Text extends TextPart>(
  text: string,
  { corrections, parts }: Encoder<Text> | Encoder,
): Encoded<Uint8Array | Text> {
  if (corrections.length === 0) return { text, parts };
  const sizes = parts.map((part) => part.byteLength);
  return { text: `~${stringify([sizes, corrections])}\n${text}`, parts };
}

/** A value that has arrived but for its large buffers. */
export interface Decoded {
  readonly sizes: readonly number[];
  /** Returns the value, which takes ownership of the parts' memory. */
  finish(parts: readonly Uint8Array<ArrayBuffer>[], known?: readonly string[]): unknown;
}

function corrected(
  [kind, data]: Correction,
  parts: readonly Uint8Array<ArrayBuffer>[],
  known: readonly string[],
): unknown {
  if (kind === "absent") return undefined;
  if (kind === "number") return Number(data);
  if (kind === "date") return new Date(data ?? Number.NaN);
  if (kind === "known") {
    const text = known[Number(data)];
    if (text === undefined) throw new TypeError("A text is missing");
    return text;
  }
  const bytes = typeof data === "string" ? Uint8Array.fromBase64(data) : parts[data ?? -1];
  if (!bytes) throw new TypeError("A buffer is missing");
  if (kind === "text") return textDecoder.decode(bytes);
  return kind === "buffer" ? bytes.buffer : bytes;
}

/** Own keys only: the path is untrusted and must not reach a prototype. */
function step(holder: unknown, key: Key): unknown {
  if (typeof holder !== "object" || holder === null || !Object.hasOwn(holder, key)) {
    throw new TypeError("A correction leads nowhere");
  }
  return (holder as Record<Key, unknown>)[key];
}

export function decode(text: string): Decoded {
  if (text === "") return { sizes: [], finish: () => undefined };
  if (!text.startsWith("~")) {
    const value: unknown = parse(text);
    return { sizes: [], finish: () => value };
  }
  const end = text.indexOf("\n");
  const [sizes, corrections] = parse(text.slice(1, end)) as [number[], Correction[]];
  return {
    sizes,
    finish: (parts, known = []) => {
      const root = { value: parse(text.slice(end + 1)) as unknown };
      for (const correction of corrections) {
        const path: Key[] = ["value", ...(correction.slice(2) as Key[])];
        const last = path.pop() as Key;
        const holder = path.reduce(step, root as unknown);
        step(holder, last);
        (holder as Record<Key, unknown>)[last] = corrected(correction, parts, known);
      }
      return root.value;
    },
  };
}
