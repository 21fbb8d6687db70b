/*
 * Runs the redaction settings, the shared rule helpers and the engine notices against a fake
 * bridge. `start` builds the bridge and exposes its spies, and `open` mounts a page inside the
 * provider, so requests pass through the real workspace binding. That is why the request spies
 * receive the workspace id first, and assertions skip it with `expect.anything()` or look at index
 * 1. Workspace settings, preference and rule list have different version numbers, which show whose
 * version a request carries.
 */
import type { DesensitizationStatus } from "@corvane/client-sdk/desensitization/status.ts";
import type { GovernanceRequest } from "@corvane/client-sdk/desensitization/governance.ts";
import type { DesensitizationRule } from "@corvane/client-sdk/desensitization/rules.ts";
import { splitMatchedText } from "@corvane/product-ui/desensitization/settings/matchedText.ts";
import { runRuleJob } from "@corvane/product-ui/desensitization/settings/ruleJob.ts";
import { createSignal } from "@corvane/product-ui/data/signal.ts";
import { act, type ReactNode } from "react";
import { expect, test, vi } from "vitest";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { screen, show, user, waitFor, within } from "../testing/page.tsx";
import { fakeShell } from "../testing/route.tsx";
import { DesensitizationProvider } from "./DesensitizationProvider.tsx";
import { RemoteChanges } from "./RemoteChanges.ts";
import { DesensitizationAdminSection, DesensitizationSection } from "./settingsSections.tsx";

/**
 * The workspace leaves `amount` unredacted, so a member may be offered `Don't redact` for it.
 * Version 3 belongs to the workspace's settings.
 */
const configuration: DesensitizationStatus["configuration"] = {
  tenant: {
    enabled: true,
    epoch: 1,
    strategy: "mask",
    types: { amount: "off" },
    ocrEnabled: true,
    version: 3,
  },
  counts: { personal: 1, platform: 0, tenant: 0 },
};

/**
 * The base status that other tests spread and override. Its preference has version 7, and 300 *
 * 1024 ** 2 bytes is the download shown as 300 MB.
 */
const missing: DesensitizationStatus = {
  stage: "missing",
  percent: 0,
  preference: { protocolVersion: 2, enabled: false, strategy: "mask", types: {}, version: 7 },
  configuration,
  components: {
    dependencies: { state: "missing", downloadBytes: 300 * 1024 ** 2 },
    engine: { state: "missing", downloadBytes: 1024 },
    rules: { state: "missing" },
  },
  maintenanceBlocked: false,
  localRuleCount: 1,
  activeRuleCount: 1,
};

const rule: DesensitizationRule = {
  id: "r1",
  name: "Project names",
  kind: "keyword",
  pattern: "Falcon",
  type: "custom",
  strategy: "inherit",
  enabled: true,
};

/**
 * Each call makes fresh spies and an empty request log, so nothing carries over between tests. The
 * status stays as given: installing or saving doesn't alter what `status` returns.
 */
function start(status = missing) {
  const requests: GovernanceRequest[] = [];
  const changed = createSignal<void>();
  const desensitization = {
    status: vi.fn(async () => status),
    localStatus: vi.fn(async () => status),
    governance: async (_workspaceId: string, request: GovernanceRequest) => {
      requests.push(request);
      if (request.operation !== "test") return configuration;
      const text = String(request["text"]).replace("Falcon", "F*****");
      // Offsets are fixed for the sample `We Falcon`, where the word covers 3 up to but not
      // including 9. A text without the word comes back unchanged and has no matches.
      return { text, matches: text === request["text"] ? [] : [{ start: 3, end: 9, replacement: "F*****" }] };
    },
    listRules: async () => ({ rules: [rule], total: 1, page: 1, pageSize: 20, version: 5 }),
    mutateRule: vi.fn(async () => ({ version: 6 })),
    updateComponent: vi.fn(async () => ({ outcome: "installed" as const })),
    install: vi.fn(async () => ({ outcome: "repaired" as const })),
    cancel: vi.fn(async () => undefined),
    uninstall: vi.fn(async () => undefined),
    claimComponentNotice: vi.fn(async () => true),
    onStatusChanged: changed.subscribe,
    onFileJobsChanged: () => () => undefined,
  };
  // The fake has no groups within groups.
  const bridge = Object.create(fakeBridge().bridge, {
    productSettings: { value: { desensitization } },
  }) as DesktopBridgeApi;
  return { bridge, requests, changed, ...desensitization };
}

const open = (page: ReactNode, bridge: DesktopBridgeApi) =>
  show(fakeShell().at("/settings", <DesensitizationProvider>{page}</DesensitizationProvider>), { bridge });

test("a member installs the engine, chooses methods, and can't exclude what the workspace redacts", async () => {
  const { bridge, requests, updateComponent } = start();
  await open(<DesensitizationSection />, bridge);
  await screen.findByText(/300 MB to download/);
  await user.click(screen.getByRole("button", { name: "Install" }));
  // One press installs all three parts, in the order checked next: dependencies, engine, rules.
  await waitFor(() => expect(updateComponent).toHaveBeenCalledTimes(3));
  expect(updateComponent.mock.calls.map((call) => (call as unknown[])[1])).toEqual([
    "dependencies",
    "engine",
    "rules",
  ]);

  await user.click(screen.getByRole("combobox", { name: "Name" }));
  // The workspace has no `off` for names, so the member can't opt out of them.
  expect(screen.queryByRole("option", { name: "Don't redact" })).toBeNull();
  await user.click(screen.getByRole("option", { name: "Number each value" }));
  // Only the chosen type is sent, with version 7 from the member's preference rather than 3 from
  // the workspace.
  await waitFor(() =>
    expect(requests).toContainEqual({
      operation: "common",
      types: { person: "consistent" },
      expectedVersion: 7,
    }),
  );
  await user.click(screen.getByRole("combobox", { name: "Amount" }));
  expect(await screen.findByRole("option", { name: "Don't redact" })).toBeTruthy();
});

test("an update that failed can be tried again", async () => {
  const current = { state: "current" as const, currentVersion: "1.0.0", latestVersion: "1.0.0" };
  const engine = { ...current, state: "failed" as const, latestVersion: "1.0.1" };
  const components = { dependencies: current, engine, rules: current };
  const { bridge, updateComponent } = start({
    ...missing,
    stage: "ready",
    engineVersion: "1.0.0",
    components,
  });
  await open(<DesensitizationSection />, bridge);
  await user.click(await screen.findByRole("button", { name: "Update" }));
  await waitFor(() => expect(updateComponent).toHaveBeenCalledWith(expect.anything(), "engine"));
});

test("repairing installs an engine of which a part is gone", async () => {
  // A `currentVersion` on a part that is `missing` means it was installed before, which turns the
  // offer from Install into Repair.
  const damaged = { state: "missing", currentVersion: "1.0.0", latestVersion: "1.0.0" } as const;
  const components = { dependencies: damaged, engine: damaged, rules: { state: "current" } } as const;
  const { bridge, install, updateComponent } = start({ ...missing, components });
  await open(<DesensitizationSection />, bridge);
  await user.click(await screen.findByRole("button", { name: "Repair" }));
  await waitFor(() => expect(updateComponent).toHaveBeenCalled());
  expect(install).toHaveBeenCalledWith(expect.anything(), "repair");
  // Dependencies and engine are left to the repair request, so `rules` is the only component
  // updated on its own.
  expect(updateComponent.mock.calls.map((call) => (call as unknown[])[1])).toEqual(["rules"]);
});

test("an installation shows how far it is and can be cancelled", async () => {
  const { bridge, cancel } = start({ ...missing, stage: "downloading", percent: 41 });
  await open(<DesensitizationSection />, bridge);
  expect((await screen.findByRole("progressbar")).getAttribute("aria-valuenow")).toBe("41");
  await user.click(screen.getByRole("button", { name: "Cancel" }));
  expect(cancel).toHaveBeenCalledOnce();
});

test("where redaction is off, an installed engine can still be removed", async () => {
  // Switches redaction off for the workspace while the engine stays installed, which hides Update
  // but must leave a way to remove it.
  const tenant = { ...configuration.tenant, enabled: false };
  const installed = { stage: "ready", engineVersion: "1.4" } as const;
  const { bridge, uninstall } = start({
    ...missing,
    ...installed,
    configuration: { ...configuration, tenant },
  });
  await open(<DesensitizationSection />, bridge);
  await screen.findByText(/Redaction is off/);
  expect(screen.queryByRole("button", { name: "Update" })).toBeNull();
  await user.click(screen.getByRole("button", { name: /^More actions/ }));
  await user.click(await screen.findByRole("menuitem", { name: "Remove" }));
  // The menu item opens a confirmation whose button has the same name; the uninstall request
  // follows that second click.
  await user.click(await screen.findByRole("button", { name: "Remove" }));
  await waitFor(() => expect(uninstall).toHaveBeenCalledOnce());
});

test("rules are written for the version that was shown, and a sample marks what they find", async () => {
  const { bridge, mutateRule } = start();
  await open(<DesensitizationSection />, bridge);
  await user.click(await screen.findByText("Falcon"));
  const dialog = within(screen.getByRole("dialog"));
  await user.clear(dialog.getByLabelText("What to find"));
  await user.type(dialog.getByLabelText("What to find"), "Heron");
  await user.click(dialog.getByRole("button", { name: "Save" }));
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  // Version 5 is the one `listRules` returned with the shown rule. The whole rule is sent, with
  // just the pattern replaced.
  expect(mutateRule).toHaveBeenCalledWith(expect.anything(), {
    scope: "personal",
    action: "update",
    expectedVersion: 5,
    rule: { ...rule, pattern: "Heron" },
  });

  await user.type(screen.getByLabelText("Sample text"), "We Falcon");
  await user.click(screen.getByRole("button", { name: "Redact" }));
  // The mark holds the original word, cut from the sample at 3 to 9, not the replacement `F*****`.
  expect((await screen.findByText("Falcon", { selector: "mark" })).textContent).toBe("Falcon");
});

test("switching redaction off for everybody asks first", async () => {
  const { bridge, requests } = start();
  await open(<DesensitizationAdminSection />, bridge);
  await user.click(await screen.findByRole("switch", { name: "File redaction" }));
  await user.click(screen.getByRole("button", { name: "Cancel" }));
  // Cancelling must leave no `tenant` request behind; the second attempt confirms and sends
  // version 3 of the workspace's settings.
  expect(requests.some(({ operation }) => operation === "tenant")).toBe(false);
  await user.click(screen.getByRole("switch", { name: "File redaction" }));
  await user.click(screen.getByRole("button", { name: "Switch off" }));
  await waitFor(() =>
    expect(requests).toContainEqual({ operation: "tenant", enabled: false, expectedVersion: 3 }),
  );
});

test("a dialog that has moved on stops asking for its job", async () => {
  let isCurrent = true;
  // The dialog moves on while the request is under way. Its answer still says `running`, so a
  // current dialog would ask again; here one call and an undefined result are expected.
  const mutateRule = vi.fn(async () => {
    isCurrent = false;
    return { version: 1, job: { id: "j", state: "running" as const } };
  });
  expect(await runRuleJob({ mutateRule }, "tenant", "preview", [], 1, () => isCurrent)).toBeUndefined();
  expect(mutateRule).toHaveBeenCalledOnce();
  // A failed job rejects, with a code named after the action, here `import`.
  const failing = async () => ({ version: 1, job: { id: "j", state: "failed" as const } });
  await expect(runRuleJob({ mutateRule: failing }, "tenant", "import", [], 1, () => true)).rejects.toThrow(
    "DESENSITIZATION_IMPORT_FAILED",
  );
});

test("matches count code points; the first of two that overlap wins", () => {
  // In code points the emoji is 0, `a` 1, `b` 2 and `c` 3. The spans are out of order: 1 to 3
  // starts first and takes `ab`, 2 to 3 overlaps it and is dropped, and 4 to 9 lies past the end.
  // Counted in UTF-16 units, 1 would fall inside the emoji.
  const spans = [
    { start: 4, end: 9 },
    { start: 2, end: 3 },
    { start: 1, end: 3 },
  ];
  expect(splitMatchedText("😀abc", spans)).toEqual([
    { text: "😀", matched: false },
    { text: "ab", matched: true },
    { text: "c", matched: false },
  ]);
});

test("elsewhere, a member hears once that the engine is ready, of each update, and that it is damaged", async () => {
  const { bridge, changed, localStatus, claimComponentNotice } = start();
  const page = <DesensitizationProvider>{<RemoteChanges />}</DesensitizationProvider>;
  await show(fakeShell().at("/inbox", page), { bridge, toasts: true });
  const turnTo = async (status: Partial<DesensitizationStatus>) => {
    // The new status must be in place before the signal, since the notices read `localStatus` when
    // it fires.
    localStatus.mockResolvedValue({ ...missing, ...status });
    await act(async () => changed.emit());
  };
  const said = (text: string) => screen.queryAllByText(text).length;
  await turnTo({ stage: "downloading" });
  const ready = { stage: "ready", engineVersion: "1.4" } as const;
  await turnTo(ready);
  await screen.findByText("Redaction engine 1.4 is ready.");
  await turnTo(ready);
  expect(said("Redaction engine 1.4 is ready.")).toBe(1);

  const entry = { state: "current" } as const;
  const engine = { state: "update", latestVersion: "1.5" } as const;
  const components = { dependencies: entry, engine, rules: entry };
  await turnTo({ ...ready, components });
  await screen.findByText("An update of the redaction engine is available.");
  // A refused claim means that the update has been announced already, so the second turn asks but
  // shows nothing.
  claimComponentNotice.mockResolvedValue(false);
  await turnTo({ ...ready, components });
  await waitFor(() => expect(claimComponentNotice).toHaveBeenCalledTimes(2));
  expect(said("An update of the redaction engine is available.")).toBe(1);
  // The key names part and version, so a later engine version would be claimed anew. `design` is
  // the bound workspace id.
  expect(claimComponentNotice.mock.lastCall).toEqual(["design", "engine 1.5"]);

  claimComponentNotice.mockResolvedValue(true);
  // Damage is told by a `missing` engine that still has a `currentVersion`, the same mark that
  // offers Repair in the settings.
  await turnTo({ components: { ...components, engine: { state: "missing", currentVersion: "1.4" } } });
  await screen.findByText(/Install or repair it in the settings/);
});
