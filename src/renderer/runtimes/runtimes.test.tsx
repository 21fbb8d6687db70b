/*
 * Tests the runtime page, its cache and the host program's settings. The page gets its data from a
 * fake bridge or from the cache, which belongs to the module and so is shared by the tests here. A
 * test that checks all its entries therefore has to clear it first, and one that relies on an
 * entry writes it under the account and workspace it signs in with.
 */
import { expect, test } from "vitest";
import type { DesktopHostDoctorReport } from "../../shared/hostProgram/doctor.ts";
import type { RuntimePageData } from "../../shared/runtimes/requests.ts";
import { testSignedInState } from "../../shared/testing/authState.ts";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { screen, show, user, waitFor } from "../testing/page.tsx";
import { fakeShell } from "../testing/route.tsx";
import { DaemonSettingsSection } from "./DaemonSettingsSection.tsx";
import { cacheRuntimeData, RUNTIME_DATA_CACHE_LIMIT, runtimeDataCache } from "./runtimeDataCache.ts";
import { RuntimePage } from "./RuntimePage.tsx";

/**
 * The cast lets a test give just the part of the data it is about; startedAt is 0 unless given.
 */
const cache = (key: string, data: object = {}) =>
  cacheRuntimeData(key, { startedAt: 0, ...data } as RuntimePageData & { startedAt: number });

test("while it loads, the page shows what was last seen in the workspace", async () => {
  const account = testSignedInState(["design"]);
  const runtimes = [{ id: "r", ownerActorId: "a", name: "Studio Mac", status: "ONLINE", allowedActions: [] }];
  // Has to be the same key that the page builds from the actor and the workspace.
  cache(`${account.actorId}:${account.currentWorkspaceId}`, { runtimes, managedHost: { state: "running" } });
  // A load that never settles leaves the cache as the only source of the row.
  const load = () => new Promise<never>(() => {});
  await show(fakeShell().at("/runtimes", <RuntimePage />), {
    account,
    bridge: fakeBridge({ runtimes: { load } }).bridge,
  });
  // getByText doesn't wait, so the row has to be there as soon as the page is.
  expect(screen.getByText("Studio Mac")).toBeTruthy();
});

test.each([
  ["DESKTOP_HOST_CLI_MISSING", /Reinstall the application/],
  ["DESKTOP_HOST_SUPERVISOR_DAEMON_FAILED", /Restart it/],
])("a host program that has failed with %s says what helps", async (message, shown) => {
  // The load itself succeeds; it is the host that has failed, and the page has to turn the code in
  // its message into advice.
  const load = () => ({ runtimes: [], managedHost: { state: "failed", message } }) as never;
  await show(fakeShell().at("/runtimes", <RuntimePage />), {
    account: testSignedInState(["design"]),
    bridge: fakeBridge({ runtimes: { load } }).bridge,
  });
  await screen.findByText(shown);
});

test("this computer stands before the others, under a heading of its own", async () => {
  const account = testSignedInState(["design"]);
  const runtime = (id: string) => ({ id, ownerActorId: "a", name: id, status: "ONLINE", allowedActions: [] });
  // The local runtime comes second in the data, so the order on screen can't be a mere copy of it.
  const data = {
    runtimes: [runtime("Server"), runtime("Laptop")],
    managedHost: { state: "running", runtimeId: "Laptop" },
  };
  const { bridge } = fakeBridge({ runtimes: { load: async () => data } } as never);
  await show(fakeShell().at("/runtimes", <RuntimePage />), { account, bridge });
  await screen.findByText("Server");
  // Reduces each row to the first of these words in its text; the top row has none of them and
  // gives undefined.
  const rows = screen
    .getAllByRole("row")
    .map(({ textContent }) => /Local|Remote|Server|Laptop/.exec(textContent ?? "")?.[0]);
  expect(rows).toEqual([undefined, "Local", "Laptop", "Remote", "Server"]);
  // The arrow key has to skip the "Remote" heading that stands between the two runtimes.
  screen.getByRole("row", { name: /^Laptop/ }).focus();
  await user.keyboard("{ArrowDown}");
  expect(document.activeElement?.textContent).toContain("Server");
});

test("the workspaces whose runtimes were seen first are forgotten first", () => {
  // Entries left by earlier tests would count towards the limit.
  runtimeDataCache.clear();
  for (let index = 0; index < RUNTIME_DATA_CACHE_LIMIT; index += 1) cache(String(index));
  // Writing a key that is present evicts nothing, and a Map keeps its place. So "0" remains the
  // oldest of the eight entries and is the one that "new" pushes out.
  cache("0");
  cache("new");
  expect([...runtimeDataCache.keys()]).toEqual(["1", "2", "3", "4", "5", "6", "7", "new"]);
});

test("the report on the host program is copied with its log", async () => {
  const { bridge } = fakeBridge({
    runtimes: {
      // The host has failed and reports no CLI state, yet copying must be possible.
      load: () => ({ managedHost: { state: "failed" } }) as RuntimePageData,
      loadManagedHostPreferences: () => ({ autoStart: true, autoStop: false }),
      loadManagedHostDoctor: () => ({ lastFailureCode: "HOST_GONE" }) as DesktopHostDoctorReport,
      loadManagedHostStructuredLogs: () => '{"event":"stopped"}',
    },
  });
  await show(fakeShell().at("/settings", <DaemonSettingsSection />), { bridge });
  await user.click(await screen.findByRole("button", { name: "Copy report" }));
  // The class [^] matches line breaks too, which the indented report and the empty line before the
  // log contain.
  await waitFor(async () =>
    expect(await navigator.clipboard.readText()).toMatch(/HOST_GONE[^]*"event":"stopped"/),
  );
});
