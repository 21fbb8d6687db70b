/*
 * Runs the guardrails section against a fake bridge in which local variables play the stored
 * state, so what one call changes a later read returns. `open` renders the section with working
 * default answers and lets each test replace the methods it is about. The tests cover edits that
 * collide with another administrator's, one decision for several approvals, and the switch for
 * running on other computers.
 */
import type { GuardrailPolicy } from "@corvane/client-sdk/governance/guardrails.ts";
import { expect, test, vi } from "vitest";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { screen, show, user, waitFor } from "../testing/page.tsx";
import { GuardrailsSection } from "./GuardrailsSection.tsx";

const policy = (version: number): GuardrailPolicy => ({
  id: "policy",
  tenantId: "tenant",
  workspaceId: "workspace",
  version,
  mode: "ENFORCING",
  defaultEffect: "ALLOW",
  rules: [
    {
      name: "Ask first",
      capability: "agent.step",
      resourceType: "tool",
      resourceId: "run_command",
      effect: "REQUIRE_APPROVAL",
      settings: {},
    },
  ],
  configuredAt: "2026-05-04T08:00:00.000Z",
});

const approval = (id: string) => ({
  id,
  runId: "run",
  capability: "agent.step",
  resourceType: "tool",
  resourceId: "run_command",
  payloadDigest: "digest",
  sideEffects: `Run ${id}`,
  state: "PENDING" as const,
  expiresAt: "2026-05-04T09:00:00.000Z",
  requestedAt: "2026-05-04T08:00:00.000Z",
});

/**
 * Defaults for a workspace with one policy, no approvals and no incidents. `open` spreads its
 * `change` over them, so a test names only what differs.
 */
const governance = {
  listPolicies: async () => [policy(1)],
  listApprovals: async () => [] as ReturnType<typeof approval>[],
  listIncidents: async () => [],
  loadExecutionLocation: async () => ({ mode: "REQUESTER_RUNTIME_CV_AGENT_ONLY" }),
};
/**
 * One owner and no administrators add up to 1, so the section reports that there is only one
 * administrator.
 */
const memberships = {
  loadMemberDirectoryPage: async () => ({ counts: { byRole: { OWNER: 1, MEMBER: 4 } } }),
};

const open = (change: object) =>
  show(<GuardrailsSection />, {
    toasts: true,
    bridge: fakeBridge({ governance: { ...governance, ...change }, memberships } as never).bridge,
  });

test("two administrators change the rules, and each rule stands as it was last seen and saved", async () => {
  const [rule] = policy(1).rules;
  // Plays the policy stored on the server: `listPolicies` reads it, while both `colleague` and
  // `configurePolicy` replace it.
  let standing = policy(1);
  // Saves behind the page's back. The version goes up by one and the whole rule list is replaced
  // by rules for "web_fetch", so a version the page read earlier no longer matches.
  const colleague = (...names: string[]) =>
    void (standing = {
      ...policy(standing.version + 1),
      rules: names.map((name) => ({ ...rule!, name, resourceId: "web_fetch" })),
    });
  // A save counts only when it names the stored version. With version 2 standing, expecting 1
  // throws a conflict, while expecting 2 stores the rules as version 3.
  const configurePolicy = async (_workspace: string, { rules }: GuardrailPolicy, expected: number) => {
    if (expected !== standing.version) throw new Error("VERSION_CONFLICT");
    return (standing = { ...policy(expected + 1), rules });
  };
  const edit = async (name: string | RegExp, change: () => Promise<void>) => {
    await user.click(await screen.findByRole("button", { name }));
    await change();
    await user.click(await screen.findByRole("button", { name: "Save" }));
  };
  const press = (name: string) => user.click(screen.getByRole("button", { name }));
  await open({ listPolicies: async () => [standing], configurePolicy });
  await screen.findByRole("button", { name: /Ask first/ });

  // The page has already shown version 1 when the store moves on to version 2 with "No uploads".
  // Saving "No web" must add to that list, not overwrite it, which leaves three rules.
  standing = { ...policy(2), rules: [rule!, { ...rule!, name: "No uploads" }] };
  await edit("Add rule", async () => {
    await user.type(screen.getByRole("textbox", { name: "Name" }), "No web");
    await press("Done");
  });
  const names = () => standing.rules.map(({ name }) => name);
  await waitFor(() => expect(names()).toEqual(["Ask first", "No uploads", "No web"]));
  // The next edit looks for a Save button again, so the one from this edit has to be gone first.
  await waitFor(() => expect(screen.queryByRole("button", { name: "Save" })).toBeNull());

  await edit(/^Ask first/, () => {
    // While it is open, the colleague changes the same rule, and the others.
    colleague("Ask first", "No mail");
    return press("Delete rule");
  });
  // The rule to be deleted has changed in the meantime, so the first Save stops and shows its
  // present state. The stored rules are still the colleague's two; only the second Save removes
  // "Ask first".
  await screen.findByText(/Ask first is now: .*web/i);
  expect(names()).toEqual(["Ask first", "No mail"]);
  await press("Save");
  await waitFor(() => expect(names()).toEqual(["No mail"]));
});

test("several approvals share one decision, and a failed load shows no empty lists", async () => {
  // With the global undefined, the page has to get by without the observer.
  vi.stubGlobal("IntersectionObserver", undefined);
  const resolveApproval = vi.fn(async () => approval("one"));
  // Only the first read fails. After that the mock falls back to its implementation and returns
  // three approvals.
  const listApprovals = vi
    .fn(async () => [approval("one"), approval("two"), approval("three")])
    .mockRejectedValueOnce(new Error("BROKEN"));
  await open({ listApprovals, resolveApproval });
  await screen.findByText("Guardrails couldn't be loaded");
  expect(screen.queryByRole("tab")).toBeNull();
  // It is read apart from the lists.
  await screen.findByRole("switch", { name: /other people's computers/ });
  await user.click(screen.getByRole("button", { name: "Try again" }));
  // "Run two" is left out on purpose, so the ids sent below show that just the chosen approvals
  // are decided.
  for (const description of [/Run one/, /Run three/]) {
    const select = await screen.findByRole("button", { name: "Select", description });
    // The button can be found while it is still marked as disabled, so the click waits until the
    // mark is gone.
    await waitFor(() => expect(select.getAttribute("aria-disabled")).toBeNull());
    await user.click(select);
    expect(select.getAttribute("aria-pressed")).toBe("true");
  }
  await user.type(screen.getByRole("textbox", { name: "Reason" }), "Checked");
  await user.click(screen.getByRole("button", { name: "Approve" }));
  // The first chosen approval is the one addressed, and the list of all chosen ids, including that
  // one, goes along with it.
  expect(resolveApproval).toHaveBeenCalledWith(expect.anything(), "one", "approve", "Checked", [
    "one",
    "three",
  ]);
  await screen.findByText("Approved");
});

test("members may be allowed to choose a computer", async () => {
  const rollout = { version: 3 };
  let mode = "REQUESTER_RUNTIME_CV_AGENT_ONLY";
  const loadExecutionLocation = async () => ({ mode, rollout });
  // The new mode is not part of the answer; it is returned by the next `loadExecutionLocation`,
  // which reads the changed variable.
  const updateCrossComputerExecution = vi.fn(async () => {
    mode = "MEMBER_SELECTABLE";
    return {};
  });
  await open({ loadExecutionLocation, updateCrossComputerExecution });
  const name = "Run on other people's computers";
  await user.click(await screen.findByRole("switch", { name, description: /Members choose/ }));
  // The expected version is the one that came with the location's `rollout`, so the update can be
  // checked against what the page last saw.
  expect(updateCrossComputerExecution).toHaveBeenCalledWith(expect.anything(), {
    allowCrossComputerExecution: true,
    expectedVersion: 3,
  });
  await screen.findByRole("switch", { name, checked: true });
});

test("a platform that runs no tasks on other computers says so", async () => {
  // This is an execution location and hides the `policy` builder above within this test.
  const policy = { mode: "REQUESTER_RUNTIME_CV_AGENT_ONLY", crossComputerSupported: false };
  await open({ loadExecutionLocation: async () => policy });
  const control = await screen.findByRole<HTMLButtonElement>("switch", {
    description: /Can't be switched on/,
  });
  expect(control.disabled).toBe(true);
});
