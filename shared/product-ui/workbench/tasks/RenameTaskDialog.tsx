/*
 * Lets the user rename one task in a dialog that stays open until the new title is stored or the
 * user closes it. The input is normalized first, and an unusable title shows an error without any
 * request. Whether the dialog is shown depends on the `renaming` field of the screen store, which
 * closing clears.
 */
import { useState } from "react";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useShownText } from "../../i18n/useShownText.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useScreen } from "../state/screen.ts";
import { normalizeTaskTitle, sessionTitle } from "../state/sessions.ts";
import type { LocalWorkbenchSession } from "../types.ts";

export function RenameTaskDialog({ session }: { readonly session: LocalWorkbenchSession }) {
  const t = useTranslate();
  const { screen } = useScreen();
  // Starts from the shown title and is not reset if the session changes while the user types.
  const [draft, setDraft] = useState(sessionTitle(session));
  const [error, setError] = useShownText();
  const [busy, setBusy] = useState(false);
  const close = () => screen.store.set({ renaming: undefined });

  async function rename() {
    const title = normalizeTaskTitle(draft);
    setError(title ? undefined : (t) => t("desktop.workbench.renameTaskInvalid"));
    if (!title || !screen.actions.renameSession) return;
    setBusy(true);
    try {
      // The returned session goes into the store before the dialog closes. If the request fails,
      // both are skipped and the typed text remains for another try.
      screen.storeSession(await screen.actions.renameSession(session.id, title));
      close();
      productToast.success(t("desktop.workbench.taskRenamed"));
    } catch (failure) {
      setError(() => screen.actions.errorMessage(failure));
    }
    setBusy(false);
  }

  return (
    <FormDialog
      title={t("desktop.workbench.renameTask")}
      busy={busy}
      onSubmit={() => void rename()}
      onClose={close}
    >
      <Field label={t("common.name")} error={error}>
        <Input value={draft} onValueChange={setDraft} />
      </Field>
    </FormDialog>
  );
}
