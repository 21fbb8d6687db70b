import { globSync, readFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { requestTable } from "../../main/requestTable.ts";
import type { StartStep } from "../lifecycle/host.ts";
import { orderSteps } from "./startDesktop.ts";

const src = path.join(import.meta.dirname, "../..");

const sources = (pattern: string) =>
  globSync(pattern, { cwd: src, exclude: ["**/*.test.ts", "**/testing/**"] })
    .map((file) => readFileSync(path.join(src, file), "utf8"))
    .join("\n");

test.each([
  [
    "request group",
    "shared/**/*.ts",
    /^export const (\w+) =\s+(?:requestGroup|exposedAs|notDerived)\(/gm,
    "shared/ipc/groups.ts",
  ],
  [
    "bridge extension",
    "bridge/**/*.ts",
    /^export const (\w+) =\s+bridgeExtension\(/gm,
    "bridge/extensions.ts",
  ],
  [
    "start step",
    "host/**/*.ts",
    /^export const (\w+): StartStep =/gm,
    "host/startup/{domains,services,steps,windowSetup}.ts",
  ],
])("every %s is listed", (_kind, files, declaration, list) => {
  const declared = [...sources(files).matchAll(declaration)].map(([, name]) => name);
  const listed = sources(list).replace(/^(?:import|export const \w+: StartStep) .*$|"[^"]*"/gm, "");
  expect(declared).not.toEqual([]);
  expect(declared.filter((name) => !new RegExp(`\\b${name}\\b`).test(listed))).toEqual([]);
});

test("start-up fills every service that a request row names", () => {
  const host = sources("host/**/*.ts");
  const keys = new Set(requestTable.flatMap(({ service }) => service ?? []));
  expect([...keys].filter((key) => !new RegExp(`\\bservices\\.${key} =`).test(host))).toEqual([]);
});

test("a step runs after the steps that it names, and never waits for one behind the window", () => {
  const step = (name: string, rest: Partial<StartStep> = {}) => ({ name, run: () => undefined, ...rest });
  const store = step("store");
  const engine = step("engine", { after: [store, step("part of the core")] });
  const ordered = orderSteps([step("api", { after: [engine] }), engine, step("inbox"), store]);
  expect(ordered.map(({ name }) => name)).toEqual(["store", "engine", "api", "inbox"]);

  const late = step("late", { afterWindow: true });
  expect(() => orderSteps([step("early", { after: [late] }), late])).toThrow("START_STEP_ORDER_INVALID");
});
