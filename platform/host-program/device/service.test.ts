import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "../../../src/host/testing/temporaryFolder.ts";
import { installService, isServiceInstalled, removeService } from "./service.ts";

/** A service manager that notes what it is asked. */
async function startManager(script: string, name = "systemctl") {
  const folder = await temporaryFolder();
  const before = process.cwd();
  process.chdir(folder);
  onTestFinished(() => process.chdir(before));
  writeFileSync(name, `#!/bin/sh\necho "$@" >> "${folder}/asked"\n${script}\n`, { mode: 0o755 });
  vi.stubEnv("PATH", `${folder}:${process.env["PATH"]}`);
  vi.stubEnv("XDG_CONFIG_HOME", folder);
  const units = path.join(folder, "systemd/user");
  mkdirSync(path.join(units, "default.target.wants"), { recursive: true });
  return { folder, units, files: () => readdirSync(units).filter((name) => name.endsWith(".service")) };
}

test.runIf(process.platform === "linux")(
  "a service's file takes any path as it is, and keeps no proxy's password",
  async () => {
    const { folder, units, files } = await startManager(
      `[ "$2" = enable ] && touch "$XDG_CONFIG_HOME/systemd/user/default.target.wants/$3"; exit 0`,
    );
    vi.stubEnv("CORVANE_CONFIG_DIR", `/a b%h\n"$HOME"`);
    vi.stubEnv("HTTPS_PROXY", "http://ann:secret@proxy:8080");
    await installService(["/node", `/100% "real"/corvane`]);
    expect(isServiceInstalled()).toBe(true);
    const [unit = ""] = files();
    const text = readFileSync(path.join(units, unit), "utf8");
    expect(text).toContain(String.raw`ExecStart=:"/node" "/100%% \"real\"/corvane"`);
    expect(text).toContain(String.raw`Environment="CORVANE_CONFIG_DIR=/a b%%h\n\"$HOME\""`);
    expect(text).not.toContain("secret");
    await removeService();
    expect([isServiceInstalled(), files()]).toEqual([false, []]);
    expect(readFileSync(path.join(folder, "asked"), "utf8")).toContain(`--user disable --now ${unit}`);
  },
);

test.runIf(process.platform === "linux")("without a service manager nothing is installed", async () => {
  const { files } = await startManager("exit 1");
  await expect(installService(["/node"])).rejects.toThrow("CLI_SERVICE_MANAGER_UNAVAILABLE");
  expect(files()).toEqual([]);
});

test.runIf(process.platform === "linux")(
  "on macOS a restart waits until the old service has ended",
  async () => {
    const { folder } = await startManager(
      `case $1 in
  bootout) echo 3 > ending ;;
  print) left=$(cat ending) && [ "$left" -gt 0 ] && echo $((left - 1)) > ending ;;
  bootstrap) [ "$(cat ending)" = 0 ] || exit 5 ;;
esac`,
      "launchctl",
    );
    vi.stubEnv("HOME", folder);
    vi.spyOn(process, "platform", "get").mockReturnValue("darwin");
    await installService(["/node"]);
    expect(isServiceInstalled()).toBe(true);
  },
);
