/*
 * Runs the real configuration steps on a host with a fake shell and checks the endpoints they
 * provide, along with what they write into the environment. The configure helper does the setup,
 * with or without a deployment file. The last test covers the choice of recordings folder, which
 * needs no host.
 */
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { DEVELOPMENT_DESKTOP_IDENTITY } from "../../main/shell/applicationIdentity.ts";
import { fakeShell } from "../testing/fakeShell.ts";
import { applicationEndpoints, configuration, resolveWorkflowRecorderRoot } from "./configuration.ts";
import { DesktopHost } from "../lifecycle/host.ts";
import { startDesktop } from "../startup/startDesktop.ts";
import { temporaryFolder } from "../testing/temporaryFolder.ts";

/**
 * The environment object is handed over as it is, not copied, so a test can look at it afterwards
 * to see what the start wrote.
 */
async function configure(deployment: string | undefined, environment: NodeJS.ProcessEnv) {
  const resources = await temporaryFolder();
  if (deployment !== undefined) await writeFile(path.join(resources, "deployment.json"), deployment);
  const host = new DesktopHost({
    shell: fakeShell({ resources }),
    identity: DEVELOPMENT_DESKTOP_IDENTITY,
    environment,
    platform: "darwin",
  });
  await startDesktop(host, configuration);
  return host.use(applicationEndpoints);
}

test("a deployment's file goes before what the process inherited, and without one nothing changes", async () => {
  const environment = {
    CORVANE_API_URL: "https://production.example",
    CORVANE_DEV_API_URL: "http://localhost:9/",
  };
  // Under the development identity the development variable wins over CORVANE_API_URL. Its
  // trailing slash is dropped, and the app URL, which isn't set, falls back to the local default.
  const endpoints = await configure(undefined, environment);
  expect(endpoints).toEqual({ apiUrl: "http://localhost:9", appUrl: "http://127.0.0.1:3000" });
  expect(environment).toMatchObject({
    CORVANE_API_URL: endpoints.apiUrl,
    CORVANE_ENDPOINT: endpoints.apiUrl,
    CORVANE_APP_URL: endpoints.appUrl,
  });

  const deployment = {
    schemaVersion: 1,
    apiUrl: "https://api.example/",
    appUrl: "https://app.example",
    allowInsecureHttp: false,
  };
  // Reuses the environment that the first run has already written to, so the file has to win over
  // those values too.
  expect(await configure(JSON.stringify(deployment), environment)).toEqual({
    apiUrl: "https://api.example",
    appUrl: "https://app.example",
  });
});

test("a broken deployment file stops the start before it changes anything", async () => {
  // The first text isn't JSON; the second is, but lacks the required fields. The environment
  // staying empty also shows that the endpoints step, which writes three variables, didn't run.
  for (const text of ["{", "{}"]) {
    const environment = {};
    await expect(configure(text, environment)).rejects.toThrow("DESKTOP_DEPLOYMENT_CONFIG_INVALID");
    expect(environment).toEqual({});
  }
});

test("recordings are kept with the user's data unless configured otherwise", () => {
  // A blank setting counts as none, a path with ".." is normalised, and a relative one is refused.
  expect(resolveWorkflowRecorderRoot("/user", " ")).toBe(path.join("/user", "workflow-recordings"));
  expect(resolveWorkflowRecorderRoot("/user", "/a/../b/")).toBe(path.resolve("/b"));
  expect(() => resolveWorkflowRecorderRoot("/user", "b")).toThrow("WORKFLOW_RECORDER_STORAGE_PATH_INVALID");
});
