/*
 * Tests the squads pages as rendered, with a fake bridge in place of the server. One case creates
 * a squad with a leader drafted by a model, and another saves an edit after the squad has changed
 * elsewhere. A table then checks how squadDate words a date against a fixed present.
 */
import type { SquadCommand } from "@corvane/client-sdk/squads/commands.ts";
import { createTranslator } from "@corvane/localization";
import { squadDate } from "@corvane/product-ui/squads/dates.ts";
import { expect, test, vi } from "vitest";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { field, screen, show, type, user, waitFor } from "../testing/page.tsx";
import { fakeShell } from "../testing/route.tsx";
import { DesktopSquadsPage } from "./DesktopSquadsPage.tsx";

/**
 * Waits for the element to appear, so steps that follow a load or the opening of a dialog need no
 * wait of their own.
 */
const click = async (role: string, name: string | RegExp) =>
  user.click(await screen.findByRole(role, { name }));

const options = {
  agents: [{ id: "writer", name: "Writer", workerKind: "AGENT" }],
  organizations: [],
  modelProviders: [{ provider: "CUSTOM", models: ["swift"] }],
} as const;

test("a squad is created with a leader that a model has drafted", async () => {
  const leader = { name: "Editor", description: "Leads.", instructions: "Delegate." };
  // The answers follow the order of the steps: the first draft fails, the second gives a leader,
  // the third creates the agent, and the fourth gives the squad's id, which ends up in the route
  // "/squads/crew". One more command in between would shift all answers after it.
  const execute = vi
    .fn<(workspaceId: string, command: SquadCommand) => Promise<never>>()
    .mockRejectedValueOnce(new Error("MODEL_NOT_AVAILABLE"))
    .mockResolvedValueOnce({ ok: true, leader } as never)
    .mockResolvedValueOnce({ ok: true, agent: { id: "editor" } } as never)
    .mockResolvedValueOnce("crew" as never);
  const loadDirectoryPage = () => ({ items: [], total: 0 });
  const { bridge } = fakeBridge({ squads: { loadDirectoryPage, load: () => options, execute } });
  const { at, navigation } = fakeShell();
  await show(at("/squads", <DesktopSquadsPage />), { bridge, toasts: true });
  await user.click(screen.getAllByRole("button", { name: "New squad" })[0] as HTMLElement);
  await click("combobox", "Agents and digital employees");
  await click("option", /Writer/);
  await user.keyboard("{Escape}");
  // The outer spaces test the trimming: the CREATE command is expected to hold "Crew".
  await type("Name", " Crew ");

  await click("button", "Generate a leader");
  await click("button", "Draft from the members");
  await screen.findByText(/Connect a model/);
  // Filled in only after the first draft, so the two drafts differ: without a purpose the mode is
  // from_members, with one it is both.
  await type("What the squad is for", "Newsletters");
  await click("button", "Draft from the members");
  await screen.findByDisplayValue("Editor");
  await click("button", "Create as leader");
  await click("button", "Create");

  await waitFor(() => expect(navigation.navigate).toHaveBeenCalledWith("/squads/crew"));
  // Commands may hold further fields, but the number and order of the entries must match, so a
  // repeated or extra command fails the test.
  expect(execute.mock.calls.map(([, command]) => command)).toMatchObject([
    { mode: "from_members", memberIds: ["writer"], modelId: "swift" },
    { mode: "both", requirement: "Newsletters" },
    { type: "CREATE_GENERATED_LEADER", ...leader, model: "swift" },
    { type: "CREATE", input: { name: "Crew", leaderId: "editor" }, memberIds: ["writer"] },
  ]);
});

test("a stale edit shows the conflict and keeps the form", async () => {
  // These two play the server's current record. Both load and execute read them when called, so
  // assigning them later acts as an edit by someone else.
  let version = 1;
  let name = "Crew";
  const squad = {
    id: "crew",
    ownerId: "gone",
    routingStrategy: "PARALLEL",
    instructions: "",
    useCount: 0,
  } as const;
  const load = () => ({
    ...options,
    selected: { ...squad, name, version, members: [], humanMembers: [], allowedActions: ["UPDATE" as const] },
  });
  // Accepts a command only if its version equals the current one, and otherwise rejects it as a
  // conflict.
  const execute = (_workspace: string, command: SquadCommand) =>
    "version" in command && command.version === version
      ? undefined
      : Promise.reject(new Error("RUDUZOROR_VERSION_CONFLICT"));
  const { bridge } = fakeBridge({ squads: { load, execute } });
  await show(fakeShell().at("/squads/crew", <DesktopSquadsPage />), { bridge });
  await screen.findByText("Former member");
  await click("button", "Edit");
  await type("Name", "Night crew");
  // Changed while the form is open. The form was filled at version 1, so its first save is
  // rejected against version 2.
  version = 2;
  name = "Day crew";
  await click("button", "Save");
  await screen.findByText(/Name is now: Day crew/);
  expect(field("Name").value).toBe("Night crew");
  // Saves again until the dialog has gone, because a press may come before the form has taken up
  // the new version.
  await waitFor(async () => {
    await click("button", "Save");
    expect(screen.queryByRole("dialog")).toBeNull();
  });
});

// The present is March 31, 13:00. March 2, 11:00 lies 29 days and some hours back and is counted
// in days; March 1, 10:00 lies over 30 days back and is written as a date. A time ahead of the
// present reads Today, text that is no date is shown as it is, and a missing value gives a dash.
test.each([
  [undefined, "—"],
  ["soon", "soon"],
  ["2026-04-02T12:00:00", "Today"],
  ["2026-03-02T11:00:00", "29 days ago"],
  ["2026-03-01T10:00:00", "3/1/2026"],
])("the date %s reads %s", (value, text) => {
  expect(squadDate(value, "en-US", createTranslator("en-US"), Date.parse("2026-03-31T13:00:00"))).toBe(text);
});
