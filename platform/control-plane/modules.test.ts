import { controlPlaneOperations } from "@corvane/client-sdk/controlPlane/operations.ts";
import { directOperations } from "@corvane/client-sdk/controlPlane/operations/direct.ts";
import { expect, test } from "vitest";
import { modules } from "./modules.ts";

test("whatever clients can ask has a module that answers it", () => {
  const answered = new Set(modules.flatMap(({ operations }) => Object.values(operations)));
  const asked = Object.entries({ ...controlPlaneOperations, ...directOperations });
  expect(asked.filter(([, operation]) => !answered.has(operation)).map(([name]) => name)).toEqual([]);
});
