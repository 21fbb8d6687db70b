import { expect, test } from "vitest";
import { controlPlaneModule } from "../module.ts";
import { provide } from "../services.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";
import { guardrailRules, recordAudit, requireAllowed } from "./services.ts";
import { auditTable } from "./store.ts";

const note = { targetType: "note", targetId: "1" };

test("an audit record shares its write's fate, and holds no secret", async () => {
  const { plane, scope } = await startTestWorkspace();
  const payload = { password: "hunter2", command: "curl -H 'Authorization: Bearer abc123'", attempts: 2 };
  const record = { action: "note.created", targetDisplayName: " Shopping\nlist ", payload, ...note };
  expect(() =>
    plane.transaction(() => {
      recordAudit(plane, scope, record);
      throw new Error("undone");
    }),
  ).toThrow("undone");
  expect(auditTable.count(plane, scope)).toBe(0);

  recordAudit(plane, scope, record);
  const [stored] = auditTable.list(plane, scope);
  expect(stored).toMatchObject({
    actorId: scope.actorId,
    targetDisplayName: "Shopping list",
    outcome: "SUCCESS",
  });
  expect(stored?.payload).toMatchObject({ password: "[REDACTED]", attempts: 2 });
  expect(JSON.stringify(stored)).not.toMatch(/hunter2|abc123/);
});

test("without rules all is allowed; a refusal is audited although it undoes the transaction", async () => {
  const open = await startTestWorkspace();
  const action = { capability: "note.delete", resourceType: "note", resourceId: "1" };
  requireAllowed(open.plane, open.scope, action);

  const rules = controlPlaneModule({
    name: "test-rules",
    provides: [
      provide(
        guardrailRules,
        () =>
          (_caller, { resourceId }) =>
            resourceId === "1" ? "DENY" : "ALLOW",
      ),
    ],
  });
  const { plane, scope } = await startTestWorkspace([rules]);
  requireAllowed(plane, scope, { ...action, resourceId: "2" });
  expect(() => plane.transaction(() => requireAllowed(plane, scope, action))).toThrow(
    "GOVERNANCE_ACTION_DENIED",
  );
  await Promise.resolve();
  expect(auditTable.list(plane, scope)).toMatchObject([
    { action: "note.delete.decided", outcome: "DENIED", category: "POLICY_DECISION", targetId: "1" },
  ]);
});
