/*
 * Checks that a save doesn't silently overwrite a secret that somebody else has replaced while the
 * dialog was open. Both tests render a dialog at version 1, type a secret, render it again at
 * version 2 with another revision, and save twice: the first save must show the notice and send
 * nothing, the second must send with the newer version.
 */
import { describeDatabase } from "@corvane/client-sdk/orchestrations/governance/variables.ts";
import type { OrchestrationVariable } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { expect, test, vi } from "vitest";
import { press, screen, show, type, waitFor } from "../../../../src/renderer/testing/page.tsx";
import { OrchestrationsScreenContext, type OrchestrationsScreen } from "../context.ts";
import { DatabaseDialog } from "./DatabaseDialog.tsx";
import { VariableDialog } from "./VariableDialog.tsx";

test("a new secret doesn't replace one that somebody else has just entered unseen", async () => {
  const saveVariable = vi.fn(async () => ({}));
  const context = { api: { saveVariable } } as unknown as OrchestrationsScreen;
  const variable = { id: "v", name: "API_KEY", kind: "SECRET_REFERENCE", description: "" } as const;
  // Called a second time, it passes a newer record to the dialog. The tests depend on the typed
  // text surviving that, as it would when the list reloads.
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
  // Version 2 shows that the save is based on the newest record, although the dialog was opened
  // with version 1.
  expect(saveVariable.mock.lastCall).toMatchObject(["o", { version: 2, storedValue: "mine" }, "en-US"]);
});

// `now` is the host after the other person's change, and `typed` is what the password field holds
// at the second save. With a password the full connection string is stored; with an empty field
// "***" is expected, whether or not the host has changed.
test.each([
  { now: "db", typed: "mine", stored: "jdbc:postgresql://db:5432/shop?user=me&password=mine" },
  { now: "db", typed: "", stored: "***" },
  { now: "other", typed: "", stored: "***" },
])(
  "somebody else's new password for “$now” is shown before “$typed” is saved",
  async ({ now, typed, stored }) => {
    const saveVariable = vi.fn(async () => ({}));
    const context = { api: { saveVariable } } as unknown as OrchestrationsScreen;
    const place = { name: "SHOP", description: "", engine: "postgresql", port: 5432 };
    const open = (host: string, change: Pick<OrchestrationVariable, "version" | "secretRevision">) => {
      // The connection details travel inside the description, which is why the last check looks
      // for the host there.
      const description = describeDatabase({ ...place, host, database: "shop", username: "me" });
      const variable = { id: "v", name: "SHOP", kind: "SECRET_REFERENCE", description, ...change } as const;
      return show(
        <OrchestrationsScreenContext value={context}>
          <DatabaseDialog orchestrationId="o" variable={variable} names={[]} onClose={() => undefined} />
        </OrchestrationsScreenContext>,
      );
    };
    await open("db", { version: 1, secretRevision: "a" });
    await type("Password", "mine");
    await open(now, { version: 2, secretRevision: "b" });
    await press("Save");
    await screen.findByText(
      new RegExp(`Address is now: ${now}:5432/shop \\(a new secret that somebody else has entered\\)`),
    );
    expect(saveVariable).not.toHaveBeenCalled();
    // Replaces the earlier text rather than adding to it, so an empty `typed` clears the password.
    await type("Password", typed);
    await press("Save");
    await waitFor(() => expect(saveVariable).toHaveBeenCalledOnce());
    expect(saveVariable.mock.lastCall).toMatchObject([
      "o",
      { version: 2, storedValue: stored, description: expect.stringContaining(`"host":"${now}"`) },
      "en-US",
    ]);
  },
);
