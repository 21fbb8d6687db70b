import { setImmediate as nextTurn } from "node:timers/promises";
import { isRecord } from "@corvane/client-sdk/values.ts";

/**
 * A value on its way between two threads. Whoever receives a message reads all of it at once, so a long
 * list travels as JSON lines in a buffer, which the host writes and reads in steps.
 */
export interface Parcel {
  readonly value: unknown;
  /** The long lists that belong into the value, by key; without one, the list is the value. */
  readonly lists: readonly { readonly key?: string; readonly lines: Uint8Array<ArrayBuffer> }[];
}

const LONG_LIST = 64;
const STEP_MS = 8;
const LINE_FEED = 0x0a;

const isLongList = (value: unknown): value is unknown[] => Array.isArray(value) && value.length > LONG_LIST;

/** Lets the host's other work have its turn whenever a step took long enough. */
class Steps {
  #start = performance.now();

  get isOver(): boolean {
    return performance.now() - this.#start > STEP_MS;
  }

  async rest(): Promise<void> {
    await nextTurn();
    this.#start = performance.now();
  }
}

async function writeLines(list: readonly unknown[], steps?: Steps): Promise<Uint8Array<ArrayBuffer>> {
  const lines: Buffer[] = [];
  for (const item of list) {
    lines.push(Buffer.from(`${JSON.stringify(item)}\n`));
    if (steps?.isOver) await steps.rest();
  }
  const bytes = new Uint8Array(lines.reduce((length, line) => length + line.length, 0));
  let end = 0;
  for (const line of lines) {
    bytes.set(line, end);
    end += line.length;
  }
  return bytes;
}

async function readLines(lines: Uint8Array<ArrayBuffer>, steps?: Steps): Promise<unknown[]> {
  const bytes = Buffer.from(lines.buffer, lines.byteOffset, lines.byteLength);
  const list: unknown[] = [];
  for (let start = 0; start < bytes.length;) {
    const end = bytes.indexOf(LINE_FEED, start);
    list.push(JSON.parse(bytes.toString("utf8", start, end)));
    start = end + 1;
    if (steps?.isOver) await steps.rest();
  }
  return list;
}

/** Its long lists, or those of its fields, must hold JSON values. */
export async function pack(value: unknown, inSteps: boolean): Promise<Parcel> {
  const steps = inSteps ? new Steps() : undefined;
  if (isLongList(value)) return { value: undefined, lists: [{ lines: await writeLines(value, steps) }] };
  const long = isRecord(value) ? Object.entries(value).filter(([, field]) => isLongList(field)) : [];
  if (long.length === 0) return { value, lists: [] };
  const lists = [];
  const rest = { ...(value as object) } as Record<string, unknown>;
  for (const [key, list] of long) {
    // Keeps the field's place among the others.
    rest[key] = undefined;
    lists.push({ key, lines: await writeLines(list as unknown[], steps) });
  }
  return { value: rest, lists };
}

export async function unpack({ value, lists }: Parcel, inSteps: boolean): Promise<unknown> {
  const steps = inSteps ? new Steps() : undefined;
  for (const { key, lines } of lists) {
    const list = await readLines(lines, steps);
    if (key === undefined) return list;
    (value as Record<string, unknown>)[key] = list;
  }
  return value;
}

/** What moves with the message in place of being copied. */
export const buffersOf = (parcels: readonly Parcel[]): ArrayBuffer[] =>
  parcels.flatMap(({ lists }) => lists.map(({ lines }) => lines.buffer));
