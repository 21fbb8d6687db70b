/*
 * The conversation store is tested against killed writers, damaged files and a disk that refuses
 * to grow. The first two tests leave the work to torture and judge its counts of saves and
 * failures; the third writes a conversation normally and reads it through the command-line tool
 * under a file limit of zero.
 */
import { spawnSync } from "node:child_process";
import path from "node:path";
import { expect, test } from "vitest";
import { openStore } from "../src/host/testing/conversationStore.ts";
import { temporaryFolder } from "../src/host/testing/temporaryFolder.ts";
import { conversation, messages } from "../src/shared/testing/conversations.ts";
import { torture } from "./torture/sessionStore.ts";

test("whatever was confirmed outlives killed writers and damaged files", async () => {
  const folder = await temporaryFolder();
  const { saves, failures } = await torture({ rounds: 6, seed: 5, folder, hasAccidents: true });
  // A run that hardly saved anything would also report no failures, so a minimum of work is
  // required.
  expect(saves).toBeGreaterThan(20);
  expect(failures).toBe(0);
});

test.skipIf(process.platform === "win32")(
  "a disk that takes no more costs only the saves that failed",
  async () => {
    const folder = await temporaryFolder();
    // No file may grow beyond this, which fails like a full disk and needs no rights.
    const command = ["sh", "-c", 'ulimit -f 250; exec "$0" "$@"', process.execPath];
    // In the command, sh takes the Node path as $0 and the remaining arguments as "$@". exec
    // replaces the shell, so the limit applies to Node itself and a signal does not stop at a
    // shell in between.
    const { saves, failures } = await torture({
      rounds: 2,
      seed: 1,
      folder,
      command,
      untilAppendFails: true,
    });
    // Both must hold: saves succeeded, and the limit was really reached.
    expect([saves > 20, failures > 0]).toEqual([true, true]);
  },
);

test.skipIf(process.platform === "win32")(
  "conversations can be read where no file may grow at all",
  async () => {
    const folder = await temporaryFolder();
    const store = openStore(folder);
    await store.save(conversation({ history: messages(1, 3) }));
    await store.close();
    const tool = path.join(import.meta.dirname, "tools/conversations.ts");
    const read = (...command: string[]) => {
      // The limit concerns files, not pipes, so the tool can still print its result while a write
      // that makes a file grow would fail.
      const limited = ["-c", 'ulimit -f 0; exec "$0" "$@"', process.execPath, tool, folder, ...command];
      return spawnSync("sh", limited, { encoding: "utf8" }).stdout;
    };
    expect(read("list", "w1")).toContain("整理周报");
    for (const command of ["page", "show"]) expect(read(command, "s1")).toContain("第3句");
  },
);
