import type { OrchestrationVariable } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { expect, test, vi } from "vitest";
import { press, screen, show, type, waitFor } from "../../../../src/renderer/testing/page.tsx";
import { OrchestrationsScreenContext, type OrchestrationsScreen } from "../context.ts";
import { VariableDialog } from "./VariableDialog.tsx";

test("a new secret doesn't replace one that somebody else has just entered unseen", async () => {
  const saveVariable = vi.fn(async () => ({}));
  const context = { api: { saveVariable } } as unknown as OrchestrationsScreen;
  const variable = { id: "v", name: "API_KEY", kind: "SECRET_REFERENCE", description: "" } as const;
  const open = (change: Pick<OrchestrationVariable, "version" | "secretRevision">) =>
    show(
      <OrchestrationsScreenContext value={context}>
        <VariableDialog
          orchestrationId="o"
          variable={{ ...variable, ...change }}
          names={[]}
          onClose={() => undefined}
        />
      </OrchestrationsScreenContext>,
    );
  await open({ version: 1, secretRevision: "a" });
  await type("Value", "mine");
  await open({ version: 2, secretRevision: "b" });
  await press("Save");
  await screen.findByText(/Value is now: a new secret that somebody else has entered/);
  expect(saveVariable).not.toHaveBeenCalled();
  await press("Save");
  await waitFor(() => expect(saveVariable).toHaveBeenCalledOnce());
  expect(saveVariable.mock.lastCall).toMatchObject(["o", { version: 2, storedValue: "mine" }, "en-US"]);
});
