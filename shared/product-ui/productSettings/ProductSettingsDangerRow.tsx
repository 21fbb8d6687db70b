/*
 * Shows a settings row whose button leads to a dangerous action by way of a dialog. With a
 * `confirmation`, that is a form with a text to type, otherwise a plain question. Both take their
 * busy state and error from one mutation.
 */
import { useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { Field } from "../components/forms/Field.tsx";
import { Input } from "../components/forms/Input.tsx";
import { SettingsRow } from "../components/layout/Settings.tsx";
import { ConfirmDialog } from "../components/overlays/ConfirmDialog.tsx";
import { FormDialog } from "../components/overlays/FormDialog.tsx";
import { useMutation } from "../data/useMutation.ts";
import { settingsErrors } from "./errors.ts";

interface ProductSettingsDangerRowProps {
  readonly title: string;
  readonly description: string;
  /** The button's label where it differs from the title. */
  readonly action?: string;
  /** What the dialog says. */
  readonly warning: string;
  /** A text that must be typed exactly before the action is enabled. */
  readonly confirmation?: { readonly label: string; readonly value: string };
  /**
   * Applies to the row's button; a dialog that is already open isn't affected.
   */
  readonly disabled?: boolean;
  /** A rejection is shown in the dialog, which then stays open. */
  readonly onConfirm: () => Promise<unknown>;
}

export function ProductSettingsDangerRow(props: ProductSettingsDangerRowProps) {
  // `action` labels both the row's button and the one that confirms in the dialog.
  const { title, description, action = title, warning, confirmation, disabled, onConfirm } = props;
  const [open, setOpen] = useState(false);
  // Compared with `!==`, so case and spaces count.
  const [typed, setTyped] = useState("");
  const perform = useMutation(onConfirm, {
    errors: settingsErrors,
    inlineError: true,
    // Nothing closes the dialog on failure, so the user can read the error and try again.
    onSuccess: () => setOpen(false),
  });
  const dialog = {
    title,
    description: warning,
    dangerous: true,
    busy: perform.isPending,
    error: perform.errorText,
  };
  // The typed text and the mutation belong to this row and outlive the dialog. Without the reset,
  // reopening would show the old error, and a text typed earlier would enable the action at once.
  function ask() {
    perform.reset();
    setTyped("");
    setOpen(true);
  }
  return (
    <>
      <SettingsRow label={title} description={description}>
        <Button tone="danger" disabled={disabled} onClick={ask}>
          {action}
        </Button>
      </SettingsRow>
      {open && confirmation && (
        <FormDialog
          {...dialog}
          submitLabel={action}
          submitDisabled={typed !== confirmation.value}
          onSubmit={perform.mutate}
          onClose={() => setOpen(false)}
        >
          <Field label={confirmation.label}>
            <Input
              autoComplete="off"
              spellCheck={false}
              placeholder={confirmation.value}
              value={typed}
              onValueChange={setTyped}
            />
          </Field>
        </FormDialog>
      )}
      {open && !confirmation && (
        <ConfirmDialog
          open
          {...dialog}
          confirmLabel={action}
          onConfirm={perform.mutate}
          onCancel={() => setOpen(false)}
        />
      )}
    </>
  );
}
