import { createSerialQueue, type SerialQueue } from "./serialQueue.ts";

/** A queue for each key, kept only while something runs in it. */
export type KeyedQueue = <Value>(key: string, step: () => Value | Promise<Value>) => Promise<Value>;

export function createKeyedQueue(): KeyedQueue {
  const queues = new Map<string, { readonly run: SerialQueue; waiting: number }>();
  return async (key, step) => {
    const queue = queues.get(key) ?? { run: createSerialQueue(), waiting: 0 };
    queues.set(key, queue);
    queue.waiting += 1;
    try {
      return await queue.run(step);
    } finally {
      queue.waiting -= 1;
      if (queue.waiting === 0) queues.delete(key);
    }
  };
}
