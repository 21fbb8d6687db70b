/*
 * Compares operation objects by identity, not by name, and lists the names of those that no
 * exported module declares, so a failure shows what is missing.
 */
import { controlPlaneOperations } from "@corvane/client-sdk/controlPlane/client.ts";
import { directOperations } from "@corvane/client-sdk/controlPlane/operations/direct.ts";
import { expect, test } from "vitest";
import * as modules from "./modules.ts";

test("every operation of the client has a module that handles it", () => {
  const answered = new Set(
    Object.values(modules).flatMap(({ operations = {} }) => Object.values(operations)),
  );
  const asked = Object.entries({ ...controlPlaneOperations, ...directOperations });
  expect(asked.filter(([, operation]) => !answered.has(operation)).map(([name]) => name)).toEqual([]);
});
