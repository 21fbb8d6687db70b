/*
 * One form serves two writes, chosen by whether a member was passed in. For an existing member the
 * login name goes through a shared edit, which can load the newest record, and the password joins
 * the same update command. For a new member a preflight on the address comes before the create
 * command. Both paths run inside one write function, so the form hook handles their errors, the
 * invalidation of membership data and the closing in the same way.
 */
import { isLoginName } from "@corvane/client-sdk/memberships/accountCommands.ts";
import {
  INVITATION_ROLES,
  type DirectoryMember,
  type InvitationRole,
} from "@corvane/client-sdk/memberships/records.ts";
import { isEmailAddress } from "@corvane/client-sdk/validation/values.ts";
import { useState } from "react";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { PasswordInput } from "../../components/forms/PasswordInput.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { MEMBERSHIPS, useNewestMember, useOrganizationMembers } from "../context.ts";
import { accountErrors } from "../errors.ts";
import { useRoleChoices } from "../pickers.tsx";

/** Creates a member with a login account or, given a member, renames theirs and resets its password. */
export function AccountDialog({
  member,
  onClose,
}: {
  readonly member?: DirectoryMember;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const { accountCommand } = useOrganizationMembers();
  const roles = useRoleChoices(INVITATION_ROLES);
  const [email, setEmail] = useState("");
  const [displayName, setDisplayName] = useState("");
  const [role, setRole] = useState<InvitationRole>("MEMBER");
  // Seeded once when the dialog mounts; a member without an account starts with an empty name.
  const [loginAccount, setLoginAccount] = useState(member?.account?.loginAccount ?? "");
  const [password, setPassword] = useState("");
  // Feeds only the password hint for a new member. The hint is missing until the policy arrives,
  // and submitting doesn't wait for it.
  const policy = useQuery({ key: ["passwordPolicy"], load: () => accountCommand({ kind: "policy" }) }).data;

  const loadNewest = useNewestMember();
  // Only the login name takes part in the shared edit. The password has no earlier value to
  // compare with, so it is added later, inside the save callback.
  const save = useSharedEdit<DirectoryMember | undefined, { readonly loginAccount: string }>(
    member,
    { loginAccount },
    {
      // Must give the same empty string for a missing account as the initial state does, or an
      // untouched field would look edited.
      fieldsOf: (shown) => ({ loginAccount: shown?.account?.loginAccount ?? "" }),
      isUnversioned: true,
      // Without a member this gives undefined, but the create path never calls save.
      load: async () => member && loadNewest(member),
      labels: { loginAccount: t("members.account.username") },
    },
  );

  async function write() {
    // An empty password spreads to nothing, so the update carries no password field at all. With a
    // password typed, the input holds both loginAccount and password.
    if (member)
      return save((fields) =>
        accountCommand({
          kind: "update",
          actorId: member.actorId,
          input: { ...fields, ...(password && { password }) },
        }),
      );
    // Asks about this one address before anything is created, so the answer is the first entry of
    // the list.
    const [checked] = await accountCommand({ kind: "preflight", emails: [email] });
    // Thrown rather than returned, so that it reaches the form hook as a failure, like a rejected
    // command, and the create below is not sent. Any other status, or an empty answer, goes on to
    // the create.
    if (checked?.status === "MEMBER") throw new Error("INVITATION_MEMBER_EXISTS");
    return accountCommand({ kind: "create", input: { email, displayName, role, loginAccount, password } });
  }
  const form = useWriteForm(write, {
    errors: accountErrors,
    invalidates: [[MEMBERSHIPS]],
    successMessage: t("members.account.saved"),
    onClose,
  });
  // The login name must be valid in both modes. Address, display name and password are required
  // only for a new member; for an existing one a blank password is allowed, because write then
  // leaves it out.
  const isComplete =
    isLoginName(loginAccount.trim()) &&
    (member || (isEmailAddress(email.trim()) && displayName.trim() && password));
  return (
    <FormDialog
      {...form}
      title={t(member ? "members.account.manage" : "members.account.create")}
      description={
        member ? `${member.displayName} · ${member.email}` : t("members.account.createDescription")
      }
      submitLabel={t(member ? "common.save" : "common.create")}
      submitDisabled={!isComplete}
    >
      {!member && (
        <div className="grid grid-cols-2 gap-x-4">
          <Field label={t("members.field.displayName")}>
            <Input maxLength={100} value={displayName} onValueChange={setDisplayName} />
          </Field>
          <Field label={t("members.field.role")}>
            <Select choices={roles} value={role} onValueChange={setRole} />
          </Field>
          <Field label={t("members.account.email")} className="col-span-2">
            <Input type="email" maxLength={254} value={email} onValueChange={setEmail} />
          </Field>
        </div>
      )}
      <Field label={t("members.account.username")} description={t("members.account.usernameHint")}>
        <Input
          autoComplete="off"
          spellCheck={false}
          maxLength={64}
          value={loginAccount}
          onValueChange={setLoginAccount}
        />
      </Field>
      <Field
        label={t("members.account.password")}
        description={
          member
            ? t("members.account.resetHint")
            : policy && t("members.account.passwordHint", { count: policy.minimumLength })
        }
      >
        <PasswordInput
          autoComplete="new-password"
          revealLabel={t("login.password.reveal")}
          value={password}
          onChange={(event) => setPassword(event.target.value)}
        />
      </Field>
    </FormDialog>
  );
}
