/*
 * Plays a second administrator by assigning `standing` directly while the form is open, then saves
 * through `useSharedEdit` and `useWriteForm`. A change to another field is merged silently, while
 * one to the same field is shown first and replaced only by a further save.
 */
import { requireMerged } from "@corvane/client-sdk/validation/mergeEdit.ts";
import { useState } from "react";
import { expect, test } from "vitest";
import { field, pageText, press, show, type } from "../../../src/renderer/testing/page.tsx";
import { Field } from "../components/forms/Field.tsx";
import { Input } from "../components/forms/Input.tsx";
import { FormDialog } from "../components/overlays/FormDialog.tsx";
import { useSharedEdit } from "./useSharedEdit.ts";
import { useWriteForm } from "./useWriteForm.ts";

interface Settings {
  readonly name: string;
  readonly context: string;
}

test("two administrators save the same settings, and nothing is lost unseen", async () => {
  const opened = { name: "Design", context: "Short answers" };
  let standing: Settings = opened;
  function Form() {
    const [draft, setDraft] = useState<Settings>(opened);
    const write = useSharedEdit(opened, draft, {
      fieldsOf: (settings) => settings,
      // The form is given `opened` throughout, so a newer record reaches it only through this
      // call.
      load: async () => standing,
      labels: { name: "Name", context: "Context" },
    });
    // Stands in for the server: it merges the edit into the current record, judged by the record
    // that the edit was based on.
    const save = async (edited: Settings, seen: Settings) =>
      void (standing = requireMerged(seen, edited, standing));
    const form = useWriteForm(() => write(save), { onClose: () => undefined });
    return (
      <FormDialog {...form} title="Settings">
        {(["name", "context"] as const).map((name) => (
          <Field key={name} label={name}>
            <Input value={draft[name]} onValueChange={(text) => setDraft({ ...draft, [name]: text })} />
          </Field>
        ))}
      </FormDialog>
    );
  }
  await show(<Form />);
  standing = { ...standing, context: "Never quote prices" };
  await type("name", "Studio");
  await press("Save");
  expect(standing).toEqual({ name: "Studio", context: "Never quote prices" });

  // Both sides have now changed `context`, so this save writes nothing and shows the other text.
  await type("context", "Be brief");
  await press("Save");
  expect(standing.context).toBe("Never quote prices");
  expect(pageText()).toContain("Context is now: Never quote prices");
  expect(field("context").value).toBe("Be brief");
  // What changes once more before the second click hasn't been seen either.
  standing = { ...standing, context: "Never quote dates" };
  await press("Save");
  expect(pageText()).toContain("Context is now: Never quote dates");
  // Nothing has changed since the last notice, so the typed text now replaces the one shown.
  await press("Save");
  expect(standing).toEqual({ name: "Studio", context: "Be brief" });
});
