import { expect, test } from "vitest";
import { createSerialQueue } from "./serialQueue.ts";

test("a step waits for the one before, however that ends", async () => {
  const enqueue = createSerialQueue();
  const order: string[] = [];
  const first = Promise.withResolvers<void>();
  const failed = enqueue(async () => {
    await first.promise;
    order.push("first");
    throw new Error("FIRST_FAILED");
  });
  const second = enqueue(() => order.push("second"));
  order.push("now");
  first.resolve();
  await expect(failed).rejects.toThrow("FIRST_FAILED");
  expect(await second).toBe(3);
  expect(order).toEqual(["now", "first", "second"]);
});
