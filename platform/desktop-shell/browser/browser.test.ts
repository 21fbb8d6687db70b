/*
 * Runs a shell script in place of a browser, to check that a policy message on standard error ends
 * the process and becomes the reported reason.
 */
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { temporaryFolder } from "../../../src/host/testing/temporaryFolder.ts";
import { Browser } from "./browser.ts";

test.skipIf(process.platform === "win32")(
  "a browser that a company's policy forbids to drive is ended, and says why",
  async () => {
    const profile = await temporaryFolder();
    const executable = path.join(profile, "browser");
    const reason = "DevTools remote debugging is disallowed by the system admin.";
    // The script sleeps on after printing, so `ended` settles in time only through the kill. The
    // line before the reason shows that just the matching line is kept.
    await writeFile(executable, `#!/bin/sh\necho "Other words\n${reason}" >&2\nexec sleep 1000\n`, {
      mode: 0o755,
    });
    const options = {
      executable,
      profile,
      headless: true,
      hostRules: "",
      hardwareAcceleration: false,
      environment: process.env,
      applicationId: "test",
      languages: [],
    };
    const browser = new Browser(options, "about:blank");
    onTestFinished(() => browser.killAll());
    expect(await browser.ended).toMatchObject({ signal: "SIGKILL", stderr: reason });
  },
);
