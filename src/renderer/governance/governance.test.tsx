/*
 * Runs the audit log section against a fake bridge whose search and detail calls are mocks.
 * `entry` and `page` build the records and the result pages, and each test then checks what the
 * screen says, which query reached the mock, or both. Together the tests cover recovery from a
 * failed read, the wording of records, keyboard movement and the filters by alert and by person.
 */
import type { GovernanceAuditPage } from "@corvane/client-sdk/governance/auditRecords.ts";
import { WorkspaceMemberNamesProvider } from "@corvane/product-ui/components/identity/memberDirectory.ts";
import { expect, test, vi } from "vitest";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { screen, show, user, waitFor } from "../testing/page.tsx";
import { AuditLogSection } from "./settingsSections.tsx";

const entry = (id: string, fields = {}) =>
  ({
    id,
    action: "squad.deleted",
    category: "GOVERNANCE_CHANGE",
    outcome: "SUCCESS",
    riskLevel: "MEDIUM",
    alertState: "NONE",
    sourceSystem: "governance",
    targetType: "squad",
    targetId: id,
    targetDisplayName: "Sales",
    actorId: "ada",
    actorDisplayName: "Ada",
    occurredAt: "2026-01-05T08:00:00.000Z",
    ...fields,
  }) as GovernanceAuditPage["items"][number];

/**
 * `alertCount` is 0 unless a test raises it, as the alert filter test does. The facets name nobody
 * and are not truncated, so a test about people has to replace them.
 */
const page = (items: GovernanceAuditPage["items"], alertCount = 0) =>
  ({
    items,
    hasMore: false,
    summary: { total: items.length, alertCount },
    facets: { actions: [], actors: [], sources: [], targetTypes: [], truncated: false },
  }) as unknown as GovernanceAuditPage;

test("a failed first read is no empty log; then records are sentences, and arrow keys go through them", async () => {
  // The first call rejects and later calls resolve, so the records can only appear after another
  // read.
  const searchAudit = vi
    .fn<(workspaceId: string, query: object) => Promise<GovernanceAuditPage>>()
    .mockRejectedValueOnce(new Error("DESKTOP_GOVERNANCE_RESPONSE_INVALID"))
    .mockResolvedValue(
      page([
        entry("1"),
        entry("2", { action: "member.role-changed", targetType: "member", targetDisplayName: "Bo" }),
        entry("3", {
          action: "odd.happened",
          targetType: "odd",
          actorId: undefined,
          actorDisplayName: undefined,
        }),
      ]),
    );
  // The detail carries codes such as "ADMIN", "DENY" and "ALLOW". The test later expects them in
  // words, as "Admin" and "Refused → Allowed".
  const loadAuditDetail = vi.fn<(workspaceId: string, id: string) => Promise<object>>(
    async (_workspace, id) => ({
      ...entry(id),
      principalChain: [{ role: "ACTOR", displayName: "Ada", raw: {} }],
      rawEvent: {
        payload: { role: "ADMIN", changes: [{ what: "No mails", before: "DENY", after: "ALLOW" }] },
        evidence: {},
      },
    }),
  );
  const { bridge } = fakeBridge({ governance: { searchAudit, loadAuditDetail } });
  await show(<AuditLogSection />, { bridge });
  await screen.findByText("The audit log couldn't be loaded.");
  expect(screen.queryByText("No audit records yet")).toBeNull();
  // Comparing the whole list of calls also shows that the failed read was not repeated on its own
  // before "Try again" is pressed.
  expect(searchAudit.mock.calls).toEqual([
    [expect.any(String), { occurredFrom: expect.any(String), limit: 20 }],
  ]);

  expect(screen.queryByRole("button", { name: "Recording status" })).toBeNull();
  await user.click(screen.getByRole("button", { name: "Try again" }));
  await user.click(await screen.findByRole("button", { name: /Ada deleted squad “Sales”/ }));
  await screen.findByText("Admin");
  for (const text of ["Role", "No mails", "Refused → Allowed"]) screen.getByText(text);
  // The arrow key has to move the selection and the keyboard focus together: the second record
  // must be pressed and be the active element.
  await user.keyboard("{ArrowDown}");
  expect(screen.getByRole("button", { name: /changed the role of member “Bo”/, pressed: true })).toBe(
    document.activeElement,
  );
  // The third entry has no actor and uses codes with no wording of their own. Its sentence falls
  // back to "The system" and to the raw action and target type.
  screen.getByRole("button", { name: /The system performed “odd.happened” on odd/ });
});

test("where alerts are raised, the log can be limited to them", async () => {
  const searchAudit = vi.fn<(workspaceId: string, query: object) => Promise<GovernanceAuditPage>>(async () =>
    page([entry("1", { alertState: "ALERTED" })], 1),
  );
  await show(<AuditLogSection />, { bridge: fakeBridge({ governance: { searchAudit } }).bridge });
  await user.click(await screen.findByRole("button", { name: "More filters" }));
  await user.click(await screen.findByRole("combobox", { name: "Alert" }));
  await user.click(await screen.findByRole("option", { name: "Acknowledged alert" }));
  // The mock answers with the same page whatever it is asked, so the proof lies in the last query:
  // it must carry the chosen alert state and keep the limit of 20.
  await waitFor(() =>
    expect(searchAudit.mock.lastCall?.[1]).toMatchObject({ alertState: "ACKNOWLEDGED", limit: 20 }),
  );
});

test("the audit log can be narrowed to everybody in a workspace with more people than it names", async () => {
  const found = page([entry("1")]);
  // The facets name only Ada and admit to being truncated. Zoe is known only from the member names
  // provider below, so she can be offered only if both sources are merged.
  const facets = { ...found.facets, actors: [{ id: "ada", displayName: "Ada" }], truncated: true };
  const searchAudit = vi.fn(async () => ({ ...found, facets }));
  const { bridge } = fakeBridge({ governance: { searchAudit } });
  const profiles = new Map([
    ["ada", { displayName: "Ada" }],
    ["zoe", { displayName: "Zoe" }],
  ]);
  await show(
    <WorkspaceMemberNamesProvider value={{ profiles }}>
      <AuditLogSection />
    </WorkspaceMemberNamesProvider>,
    { bridge },
  );
  await screen.findByText(/Sales/);
  await user.click(screen.getByRole("combobox", { name: "Person" }));
  // Ada is in both sources but must be listed once.
  expect((await screen.findAllByRole("option")).map(({ textContent }) => textContent)).toEqual([
    "Everyone",
    "Ada",
    "Zoe",
  ]);
  await user.click(screen.getByRole("option", { name: "Zoe" }));
  // The query has to carry Zoe's id, not the name shown in the list.
  await waitFor(() =>
    expect(searchAudit).toHaveBeenLastCalledWith(
      expect.anything(),
      expect.objectContaining({ actorId: "zoe" }),
    ),
  );
});
