import { spawn } from "node:child_process";
import { once } from "node:events";
import { expect, onTestFinished, test } from "vitest";
import { signalProcessTree, stopProcessTree } from "./stopTree.ts";

/** A program with a tool that ignores being asked to end; both are up when this returns. */
async function programWithTool(onTerminate: string) {
  const tool = "process.on('SIGTERM', () => {}); setInterval(() => {}, 1000); console.log()";
  const program = `
    process.on("SIGTERM", () => { ${onTerminate} });
    require("node:child_process").spawn(process.execPath, ["-e", ${JSON.stringify(tool)}], { stdio: "inherit" });
  `;
  const child = spawn(process.execPath, ["-e", program], {
    detached: true,
    stdio: ["ignore", "pipe", "ignore"],
  });
  onTestFinished(() => signalProcessTree(child, "SIGKILL"));
  await once(child.stdout, "data");
  return { child, closed: once(child, "close") };
}

test.each([
  ["obeys", "process.exit()", 60_000],
  ["hangs", "", 100],
])("no tool outlives a program that %s", async (_how, onTerminate, wait) => {
  const { child, closed } = await programWithTool(onTerminate);
  expect(await stopProcessTree(child, wait)).toBe(true);
  // The tool has the program's output too, which is closed only when both have ended.
  await closed;
});
