import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { temporaryFolder } from "../../src/host/testing/temporaryFolder.ts";
import { until } from "./workbench.ts";

/** Takes the place of the system's opener, and records what it is given. */
export async function recordingOpener() {
  const folder = await temporaryFolder();
  const log = path.join(folder, "opened");
  writeFileSync(log, "");
  mkdirSync(path.join(folder, "bin"));
  writeFileSync(path.join(folder, "bin/xdg-open"), `#!/bin/sh\necho "$1" >> '${log}'\n`, { mode: 0o755 });
  let count = 0;
  return {
    // The application reorders its search path and puts this prefix's programs first, so PATH would not do.
    environment: { NPM_CONFIG_PREFIX: folder },
    async next(what: string): Promise<string> {
      const index = count++;
      const opened = () => readFileSync(log, "utf8").split("\n")[index] ?? "";
      await until(`${what} opens`, () => opened() !== "");
      return opened();
    },
  };
}
