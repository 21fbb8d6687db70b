import { setImmediate as nextTurn } from "node:timers/promises";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";

/**
 * A value on its way between two threads. Whoever receives a message reads all of it at once, so a long
 * list travels as JSON in buffers, which the host writes and reads in steps.
 */
export interface Parcel {
  readonly value: unknown;
  /** The long lists that belong into the value, by key; without one, the list is the value. */
  readonly lists: readonly PackedList[];
}

interface PackedList {
  readonly key?: string;
  /** Each a part of the list. */
  readonly parts: readonly Uint8Array<ArrayBuffer>[];
}

const LONG_LIST = 64;
const PART_LENGTH = 128 * 1024;
const STEP_MS = 8;

const encoder = new TextEncoder();
const decoder = new TextDecoder();

const isLongList = (value: unknown): value is unknown[] => Array.isArray(value) && value.length > LONG_LIST;

/** Lets the host's other work have its turn whenever a step took long enough. */
class Steps {
  readonly #length: number;
  #start = performance.now();

  constructor(inSteps: boolean) {
    this.#length = inSteps ? STEP_MS : Infinity;
  }

  get isOver(): boolean {
    return performance.now() - this.#start > this.#length;
  }

  async rest(): Promise<void> {
    await nextTurn();
    this.#start = performance.now();
  }
}

async function packList(list: readonly unknown[], steps: Steps): Promise<PackedList["parts"]> {
  const parts: Uint8Array<ArrayBuffer>[] = [];
  let texts: string[] = [];
  let length = 0;
  const endPart = () => {
    parts.push(encoder.encode(`[${texts.join(",")}]`));
    texts = [];
    length = 0;
  };
  for (const item of list) {
    const text = JSON.stringify(item);
    texts.push(text);
    length += text.length;
    if (length > PART_LENGTH) endPart();
    if (steps.isOver) await steps.rest();
  }
  if (length > 0) endPart();
  return parts;
}

async function unpackList(parts: PackedList["parts"], steps: Steps): Promise<unknown[]> {
  const list: unknown[] = [];
  for (const part of parts) {
    for (const item of JSON.parse(decoder.decode(part)) as unknown[]) list.push(item);
    if (steps.isOver) await steps.rest();
  }
  return list;
}

/** Its long lists, or those of its fields, must hold JSON values. */
export async function pack(value: unknown, inSteps: boolean): Promise<Parcel> {
  const steps = new Steps(inSteps);
  if (isLongList(value)) return { value: undefined, lists: [{ parts: await packList(value, steps) }] };
  const long = isRecord(value) ? Object.entries(value).filter(([, field]) => isLongList(field)) : [];
  if (long.length === 0) return { value, lists: [] };
  const lists = [];
  const rest = { ...(value as object) } as Record<string, unknown>;
  for (const [key, list] of long) {
    // Keeps the field's place among the others.
    rest[key] = undefined;
    lists.push({ key, parts: await packList(list as unknown[], steps) });
  }
  return { value: rest, lists };
}

export async function unpack({ value, lists }: Parcel, inSteps: boolean): Promise<unknown> {
  const steps = new Steps(inSteps);
  for (const { key, parts } of lists) {
    const list = await unpackList(parts, steps);
    if (key === undefined) return list;
    (value as Record<string, unknown>)[key] = list;
  }
  return value;
}

/** The buffers that are transferred with the message instead of copied. */
export const buffersOf = (parcels: readonly Parcel[]): ArrayBuffer[] =>
  parcels.flatMap(({ lists }) => lists.flatMap(({ parts }) => parts.map(({ buffer }) => buffer)));
