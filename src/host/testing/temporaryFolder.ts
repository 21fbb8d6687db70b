import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { onTestFinished } from "vitest";

/** An empty folder that is removed when its test ends. */
export async function temporaryFolder(): Promise<string> {
  const folder = await mkdtemp(path.join(tmpdir(), "corvane-"));
  onTestFinished(async () => {
    // Windows deletes no file that is open, such as a store's that closes only with the application.
    if (process.platform === "win32")
      await rm(folder, { recursive: true, force: true }).catch(() => undefined);
    else await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  });
  return folder;
}
