/*
 * Runs steps with the same key through one serial queue, while different keys do not wait for each
 * other. A map holds the queues, and a count of unfinished calls tells when one can go.
 */
import { createSerialQueue, type SerialQueue } from "./serialQueue.ts";

/** A queue for each key, kept only while something runs in it. */
export interface KeyedQueue {
  <Value>(key: string, step: () => Value | Promise<Value>): Promise<Value>;
  readonly isBusy: (key: string) => boolean;
}

export function createKeyedQueue(): KeyedQueue {
  const queues = new Map<string, { readonly run: SerialQueue; waiting: number }>();
  const inOrder = async <Value>(key: string, step: () => Value | Promise<Value>): Promise<Value> => {
    const queue = queues.get(key) ?? { run: createSerialQueue(), waiting: 0 };
    // Stored before the first await, so isBusy is true as soon as the call is made and a second
    // call finds this queue.
    queues.set(key, queue);
    queue.waiting += 1;
    try {
      // Without await, the finally block would run before the step has finished and count it as
      // done.
      return await queue.run(step);
    } finally {
      queue.waiting -= 1;
      // With two calls under one key, the first to end lowers the count from 2 to 1 and the queue
      // stays. Deleting it then would let a third call start a new queue beside the second. A
      // failed step is counted down too.
      if (queue.waiting === 0) queues.delete(key);
    }
  };
  return Object.assign(inOrder, { isBusy: (key: string) => queues.has(key) });
}
