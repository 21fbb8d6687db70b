import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { mergeOperations, operation } from "@corvane/client-sdk/controlPlane/operation.ts";
import { expect, onTestFinished, test } from "vitest";
import { createControlPlane, startControlPlane } from "./controlPlane.ts";
import { controlPlaneModule, type ControlPlaneModule } from "./module.ts";
import { provide, serviceKey } from "./services.ts";

test.each<[string, ControlPlaneModule[]]>([
  ["Two modules are named login", [{ name: "login" }]],
  [
    "Two operations are named getProfileV1",
    [{ name: "a", operations: { getProfileV1: operation("GET /a") } }],
  ],
  [
    "share the route",
    [{ name: "a", operations: { a: operation("GET /v1/me") }, handlers: () => ({ a() {} }) }],
  ],
  [
    'no argument "workspaceId"',
    [{ name: "a", operations: { a: operation("GET /{workspaceId}") }, handlers: () => ({ a() {} }) }],
  ],
  ["doesn't exist", [{ name: "a", dependsOn: ["b"] }]],
  [
    "depend on each other",
    [
      { name: "a", dependsOn: ["b"] },
      { name: "b", dependsOn: ["a"] },
    ],
  ],
])("a wiring mistake stops the start: %s", (message, modules) => {
  expect(() => createControlPlane({ modules })).toThrow(message);
});

test("the client refuses two operations of one name", () => {
  const table = { getNoteV1: operation("GET /note") };
  expect(() => mergeOperations({ one: table, other: table })).toThrow("getNoteV1");
});

test("modules start after their dependencies, use their services, and stop in reverse", async () => {
  const log = serviceKey<string[]>("log");
  const logging = (name: string): ControlPlaneModule => ({
    name,
    start: (plane) => {
      plane.service(log).push(`start ${name}`);
      return async () => void plane.service(log).push(`stop ${name} ${plane.database.isOpen}`);
    },
  });
  const plane = await startControlPlane({
    modules: [
      { ...logging("a"), dependsOn: ["b"] },
      { ...logging("b"), provides: [provide(log, () => [])] },
    ],
  });
  await plane.close();
  expect(plane.service(log)).toEqual(["start b", "start a", "stop a true", "stop b true"]);
});

test("migrations run once by name, all or none, and data of a newer version is refused", async () => {
  const dataRoot = mkdtempSync(path.join(tmpdir(), "corvane-"));
  onTestFinished(() => rmSync(dataRoot, { recursive: true, force: true }));
  const run = async (migrations: Record<string, string>, afterwards = "") => {
    const plane = createControlPlane({
      dataRoot,
      modules: [controlPlaneModule({ name: "log", migrations })],
    });
    const lines = plane.sql.all`SELECT line FROM log`.map((row) => row["line"]);
    plane.database.exec(afterwards);
    await plane.close();
    return lines;
  };
  const create = "CREATE TABLE log (line)";
  const [a, b] = ["INSERT INTO log VALUES ('a')", "INSERT INTO log VALUES ('b')"];
  // As early databases recorded them.
  const counted = `DELETE FROM migrations WHERE module = 'log';
    CREATE TABLE modules (name, migrations); INSERT INTO modules VALUES ('log', 2)`;
  expect(await run({ create, b }, counted)).toEqual(["b"]);
  expect(await run({ create, b })).toEqual(["b"]);
  await expect(run({ create, a, b, broken: "NONSENSE" })).rejects.toThrow("log/broken");
  expect(await run({ create, a, b })).toEqual(["b", "a"]);
  await expect(run({ create, b })).rejects.toThrow("newer version");
});
