/*
 * Drives the desktop application through first sign-in, workspace creation, a restart with the
 * control plane closed, and sign-out. The hooks and the test share two module variables: a fresh
 * control plane, and an instance that keeps its data in a folder of its own. Both runs use that
 * folder, and the second starts only after the first has exited.
 */
import { once } from "node:events";
import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { afterEach, beforeEach, expect, test } from "vitest";
import { startControlPlane, type RunningControlPlane } from "../platform/control-plane/controlPlane.ts";
import { createInstance, type Instance } from "./support/application.ts";

let plane: RunningControlPlane;
let instance: Instance;

beforeEach(async () => {
  plane = await startControlPlane();
  // The plane has to be up first, because its address and key go into the environment of every
  // start.
  instance = createInstance({
    CORVANE_DEV_API_URL: plane.baseUrl(),
    CORVANE_DEV_DESKTOP_KEY: plane.desktopKey,
  });
});
afterEach(async () => {
  await instance.dispose();
  await plane.close();
});

async function signInByCode(page: Page, address: string): Promise<void> {
  await page.getByLabel("邮箱").fill(address);
  await page.keyboard.press("Enter");
  // The last digit sends the code.
  await page.getByRole("button", { name: "填入" }).click();
}

async function createWorkspace(page: Page, name: string): Promise<void> {
  await page.getByLabel("名称").fill(name);
  await page.keyboard.press("Enter");
}

const home = (page: Page, workspace: string) => page.getByRole("button", { name: workspace }).first();

test("a new person signs in, makes a workspace, and is still there after a restart without network", async () => {
  const first = instance.start();
  const page = await instance.window();
  await signInByCode(page, "ann@example.com");
  await createWorkspace(page, "市场部");
  await page.getByRole("button", { name: "跳过" }).click();
  await home(page, "市场部").waitFor();
  first.kill("SIGTERM");
  await once(first, "exit");

  // With the plane gone, the workspace can only come from what the first run left in the folder.
  await plane.close();
  const second = instance.start();
  const later = await instance.window();
  await home(later, "市场部").waitFor();

  await later.getByRole("button", { name: /账号|ann/ }).click();
  await later.getByRole("menuitem", { name: "退出登录" }).click();
  await later.getByRole("heading", { name: "登录 Corvane" }).waitFor();
  const identity = path.join(instance.userData, "identity");
  // The whole listing is compared, so any session file that outlives signing out fails here.
  expect(readdirSync(identity)).toEqual(["fingerprint"]);
  expect(readFileSync(path.join(identity, "fingerprint"), "utf8")).toMatch(/^desktop-/);
  second.kill("SIGTERM");
  await once(second, "exit");
  await expect.poll(() => instance.leftovers()).toEqual([]);
  // afterEach closes whatever this variable holds, and the first plane is closed already.
  plane = await startControlPlane();
});
