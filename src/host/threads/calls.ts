import { parentPort } from "node:worker_threads";
import { buffersOf, pack, unpack, type Parcel } from "./parcels.ts";

/** The operations that a thread serves for the host, by name. Arguments and results are plain data. */
// oxlint-disable-next-line typescript/no-explicit-any
export type Operations = Readonly<Record<string, (...values: any[]) => unknown>>;

export interface Call {
  readonly id: number;
  readonly name: string;
  readonly values: readonly Parcel[];
}

/** An error's own fields get lost between threads, and with them the code of a file error. */
export interface PackedFailure {
  readonly message: string;
  readonly stack?: string | undefined;
  readonly cause?: PackedFailure;
  readonly fields: object;
}

export type ThreadMessage =
  | { readonly id: number; readonly value: Parcel }
  | { readonly id: number; readonly failure: PackedFailure }
  | { readonly notification: unknown };

function packFailure(failure: unknown): PackedFailure {
  if (!(failure instanceof Error)) return { message: String(failure), fields: {} };
  const { message, stack, cause } = failure;
  return {
    message,
    stack,
    ...(cause ? { cause: packFailure(cause) } : {}),
    fields: Object.assign({}, failure),
  };
}

export function unpackFailure({ message, stack, cause, fields }: PackedFailure): Error {
  const failure = new Error(message, cause ? { cause: unpackFailure(cause) } : {});
  if (stack !== undefined) failure.stack = stack;
  return Object.assign(failure, fields);
}

const transferable = new WeakSet<ArrayBufferLike>();

/** In a thread: a result that moves to the host without a copy. The thread loses its whole buffer. */
export function transferred<Bytes extends Uint8Array<ArrayBuffer> | undefined>(bytes: Bytes): Bytes {
  if (bytes) transferable.add(bytes.buffer);
  return bytes;
}

async function handleCall(operations: Operations, { id, name, values }: Call): Promise<void> {
  try {
    const operation = operations[name];
    if (!operation) throw new Error("HOST_THREAD_OPERATION_UNKNOWN");
    const read = [];
    for (const value of values) read.push(await unpack(value, false));
    const result = await operation(...read);
    const value = await pack(result, false);
    const moved =
      result instanceof Uint8Array && transferable.has(result.buffer) ? [result.buffer as ArrayBuffer] : [];
    parentPort?.postMessage({ id, value } satisfies ThreadMessage, [...buffersOf([value]), ...moved]);
  } catch (failure) {
    parentPort?.postMessage({ id, failure: packFailure(failure) } satisfies ThreadMessage);
  }
}

/** In a thread: does what the host calls for. An operation that never waits is not interrupted by others. */
export function serveCalls(operations: Operations): void {
  parentPort?.on("message", (call: Call) => void handleCall(operations, call));
}

/** In a thread: sends the host a notification. */
export const notifyHost = (notification: unknown): void =>
  parentPort?.postMessage({ notification } satisfies ThreadMessage);
