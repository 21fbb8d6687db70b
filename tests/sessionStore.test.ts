import { expect, test } from "vitest";
import { temporaryFolder } from "../src/host/testing/temporaryFolder.ts";
import { torture } from "./torture/sessionStore.ts";

test("whatever was confirmed outlives killed writers and damaged files", async () => {
  const folder = await temporaryFolder();
  const { saves, failures } = await torture({ rounds: 6, seed: 5, folder, hasAccidents: true });
  expect(saves).toBeGreaterThan(20);
  expect(failures).toBe(0);
});

test.skipIf(process.platform === "win32")(
  "a disk that takes no more costs only the saves that failed",
  async () => {
    const folder = await temporaryFolder();
    // No file may grow beyond this, which fails like a full disk and needs no rights.
    const command = ["sh", "-c", 'ulimit -f 250; exec "$0" "$@"', process.execPath];
    const { saves, failures } = await torture({ rounds: 2, seed: 1, folder, command, lifetime: 3000 });
    expect([saves > 20, failures > 0]).toEqual([true, true]);
  },
);
