/*
 * Shows a member's login account and lets them set or change the password in a dialog. The card
 * loads the account of one actor and mounts the dialog on demand; both send their requests through
 * the same command runner. A saved password invalidates the account key, then either closes the
 * dialog or tells the parent that the session has ended.
 */
import type { AccountCommandRunner } from "@corvane/client-sdk/memberships/accountCommands.ts";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { PasswordInput } from "../../components/forms/PasswordInput.tsx";
import { SettingsRow, SettingsSection } from "../../components/layout/Settings.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { settingsErrors } from "../errors.ts";
import { SettingsLoadState } from "../ProductSettingsPanel.tsx";

/**
 * Shared by the card's query, which appends the actor ID, and by the password form's invalidation,
 * so the two must keep the same start. For actor "a1" the query key is "memberships", "account",
 * "a1".
 */
const ACCOUNT_KEY = ["memberships", "account"] as const;

interface AccountProps {
  /**
   * Runs three kinds of command: "query" for the card, "policy" and "change" for the dialog.
   */
  readonly accountCommand: AccountCommandRunner;
  /** The control plane ended this session with the password change. */
  readonly onSessionEnded: () => void;
}

interface PasswordDialogProps extends AccountProps {
  readonly title: string;
  /**
   * False for a first password: the current one is then neither asked for nor required, and is
   * sent as an empty string.
   */
  readonly hasPassword: boolean;
  readonly onClose: () => void;
}

function PasswordDialog({
  title,
  hasPassword,
  accountCommand,
  onSessionEnded,
  onClose,
}: PasswordDialogProps) {
  const t = useTranslate();
  // Held only while the dialog is mounted. The card unmounts it on closing, so the next opening
  // starts with empty fields.
  const [values, setValues] = useState({ currentPassword: "", newPassword: "", repeated: "" });
  // Holds back the mismatch error until the first submit. It is never reset, so from then on the
  // error follows the typing and goes as soon as both entries agree.
  const [submitted, setSubmitted] = useState(false);
  const { currentPassword, newPassword, repeated } = values;
  // Serves only the hint on the minimum length. Until it has loaded, the hint is left out and the
  // form can still be submitted; the length isn't checked here.
  const policy = useQuery({
    key: ["memberships", "passwordPolicy"],
    load: () => accountCommand({ kind: "policy" }),
  });
  const form = useWriteForm(() => accountCommand({ kind: "change", currentPassword, newPassword }), {
    errors: settingsErrors,
    invalidates: [ACCOUNT_KEY],
    successMessage: t("settings.account.passwordSaved"),
    // The parent takes over when the session has ended, so the dialog doesn't close itself in that
    // case.
    onSuccess: ({ sessionEnded }) => (sessionEnded ? onSessionEnded() : onClose()),
    onClose,
  });
  // A plain function, not a component: a component declared inside the render would be a new type
  // each time, and React would remount the input and lose the focus at every keystroke.
  const input = (name: keyof typeof values) => (
    <PasswordInput
      autoComplete={name === "currentPassword" ? "current-password" : "new-password"}
      revealLabel={t("login.password.reveal")}
      value={values[name]}
      onChange={({ target }) => setValues({ ...values, [name]: target.value })}
    />
  );
  return (
    <FormDialog
      {...form}
      title={title}
      description={t("settings.account.passwordDialog")}
      submitDisabled={newPassword === "" || repeated === "" || (hasPassword && currentPassword === "")}
      onSubmit={() => {
        // Set before the comparison, so that a refused submit still brings up the error.
        setSubmitted(true);
        if (repeated === newPassword) form.onSubmit();
      }}
    >
      {hasPassword && <Field label={t("settings.account.currentPassword")}>{input("currentPassword")}</Field>}
      <Field
        label={t("settings.account.newPassword")}
        description={policy.data && t("settings.account.passwordRule", { count: policy.data.minimumLength })}
      >
        {input("newPassword")}
      </Field>
      <Field
        label={t("settings.account.repeatPassword")}
        error={submitted && repeated !== newPassword ? t("settings.account.passwordMismatch") : undefined}
      >
        {input("repeated")}
      </Field>
    </FormDialog>
  );
}

interface ProductAccountSecurityCardProps extends AccountProps {
  readonly actorId: string;
}

/**
 * The actor ID is split off because only the query needs it; the remaining props go to the dialog
 * as they are.
 */
export function ProductAccountSecurityCard({ actorId, ...props }: ProductAccountSecurityCardProps) {
  const t = useTranslate();
  const [editing, setEditing] = useState(false);
  const account = useQuery({
    key: [...ACCOUNT_KEY, actorId],
    // The command takes a list of actors and answers with a record by ID, from which the one asked
    // for is taken.
    load: async () => (await props.accountCommand({ kind: "query", actorIds: [actorId] }))[actorId],
  });
  return (
    <SettingsSection title={t("settings.account.title")}>
      <SettingsLoadState query={account}>
        {({ loginAccount, hasPassword }) => {
          const action = t(hasPassword ? "settings.account.changePassword" : "settings.account.setPassword");
          return (
            <>
              <SettingsRow label={t("settings.account.loginAccount")}>
                <span className="truncate text-muted">{loginAccount}</span>
              </SettingsRow>
              <SettingsRow
                label={t("settings.account.password")}
                description={hasPassword ? undefined : t("settings.account.noPassword")}
              >
                <Button onClick={() => setEditing(true)}>{action}</Button>
              </SettingsRow>
              {editing && (
                <PasswordDialog
                  {...props}
                  title={action}
                  hasPassword={hasPassword}
                  onClose={() => setEditing(false)}
                />
              )}
            </>
          );
        }}
      </SettingsLoadState>
    </SettingsSection>
  );
}
