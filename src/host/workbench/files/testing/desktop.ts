/*
 * Gives file tests a real temporary home directory together with a mocked desktop shell. Files are
 * really written below that home, while dialogs, clipboard and opener are mocks that a test can
 * program and inspect. Code that depends on the current user is run through the owner helper with
 * one of the two sample owners.
 */
import { mkdir, realpath, writeFile } from "node:fs/promises";
import path from "node:path";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { vi } from "vitest";
import type {
  DesktopShell,
  ShellClipboard,
  ShellDialogs,
  ShellOpener,
} from "../../../../../platform/desktop-shell/index.ts";
import { runWithWorkbenchAccess } from "../../../../main/identity/ownerAccess.ts";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";

export const ann: WorkbenchOwnerScope = { tenantId: "t1", workspaceId: "w1", actorId: "ann" };
/**
 * Differs from ann in the actor alone, so a test that tells the two apart proves separation within
 * one workspace.
 */
export const bob: WorkbenchOwnerScope = { ...ann, actorId: "bob" };

/**
 * The login id is fixed to "login", so an identity that a test makes up must carry the same id to
 * count as this session.
 */
export const asOwner = <Result>(owner: WorkbenchOwnerScope, action: () => Result): Result =>
  runWithWorkbenchAccess({ owner, loginSessionId: "login" }, action);

/** A home directory with an empty folder "task" in it, and a shell whose dialogs the test answers. */
export async function testDesktop(platform: NodeJS.Platform = "linux") {
  // The temporary folder can itself be reached through a link. Resolving it first makes the paths
  // from `at` equal to those that tested code gets from realpath.
  const home = await realpath(await temporaryFolder());
  const at = (...names: string[]) => path.resolve(home, ...names);
  const cwd = at("task");
  await mkdir(cwd);
  const paths = {
    home,
    userData: at("data"),
    // Also read as a Linux path where the test runs on Windows.
    executable: at("app/bin/corvane").replaceAll(path.sep, "/"),
    resources: at("app/resources"),
  };
  const mocks = {
    application: { platform, packaged: true, paths, preferredLanguages: () => ["zh-CN"] },
    dialogs: { open: vi.fn<ShellDialogs["open"]>(async () => []), save: vi.fn<ShellDialogs["save"]>() },
    clipboard: { clear: vi.fn<ShellClipboard["clear"]>(), writeItem: vi.fn<ShellClipboard["writeItem"]>() },
    opener: {
      openUrl: vi.fn<ShellOpener["openUrl"]>(async () => undefined),
      openPath: vi.fn<ShellOpener["openPath"]>(async () => undefined),
      revealPath: vi.fn<ShellOpener["revealPath"]>(async () => undefined),
    },
    windows: () => [],
  };
  // Creates missing parent folders and returns the absolute path, so the result can be passed
  // straight to the code under test.
  async function write(name: string, content: string | Uint8Array = "content"): Promise<string> {
    await mkdir(path.dirname(at(name)), { recursive: true });
    await writeFile(at(name), content);
    return at(name);
  }
  // The mocks and `shell` are the same objects, so an answer set on `dialogs.open` is what the
  // shell gives.
  return { ...mocks, shell: mocks as unknown as DesktopShell, at, cwd, write };
}
