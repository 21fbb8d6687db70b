/** Runs steps one after the other: each starts when the one before has settled, however it ended. */
export type SerialQueue = <Value>(step: () => Value | Promise<Value>) => Promise<Value>;

const forget = () => undefined;

export function createSerialQueue(): SerialQueue {
  let last: Promise<unknown> = Promise.resolve();
  return (step) => {
    const result = last.then(() => step());
    last = result.then(forget, forget);
    return result;
  };
}
