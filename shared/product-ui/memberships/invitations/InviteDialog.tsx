/*
 * Turns a typed list of addresses and a role into invitations, then shows the links that were
 * issued. The typed text is the source of truth: addresses are parsed from it on each render, and
 * the result handler writes the addresses without a link back into it. Links pile up in state
 * across submissions, so a partly issued list shows its links under the form while the rest can be
 * sent again. Success swaps the form for a closing view with the collected links.
 */
import { invitationEmails, MAX_INVITATIONS_AT_ONCE } from "@corvane/client-sdk/memberships/memberRules.ts";
import { INVITATION_ROLES, type InvitationRole } from "@corvane/client-sdk/memberships/records.ts";
import { isEmailAddress } from "@corvane/client-sdk/validation/values.ts";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Textarea } from "../../components/forms/Input.tsx";
import { Select } from "../../components/forms/Select.tsx";
import {
  Dialog,
  DialogContent,
  DialogHeader,
  DialogTitle,
  DialogBody,
  DialogFooter,
} from "../../components/overlays/Dialog.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useAction, useOrganizationMembers } from "../context.ts";
import type { IssuedInvitationLink } from "../commands.ts";
import { useRoleChoices } from "../pickers.tsx";
import { InvitationLinks } from "./InvitationLinks.tsx";

export function InviteDialog({ onClose }: { readonly onClose: () => void }) {
  const t = useTranslate();
  const roles = useRoleChoices(INVITATION_ROLES);
  const [text, setText] = useState("");
  const [role, setRole] = useState<InvitationRole>("MEMBER");
  const [links, setLinks] = useState<readonly IssuedInvitationLink[]>([]);
  // Holds back the complaint about a malformed address until the first submit, so half-typed text
  // isn't marked as wrong.
  const [wasSubmitted, setSubmitted] = useState(false);
  const [isDone, setDone] = useState(false);
  const [refusedEmail, setRefusedEmail] = useState("");
  const emails = invitationEmails(text);
  const invite = useAction(useOrganizationMembers().memberAction, {
    inline: true,
    // A result without links counts as an empty list, which leaves the known links and all
    // addresses in place.
    onResult({ issuedInvitationLinks: issued = [] }) {
      const isIssued = (email: string) => issued.some((link) => link.email === email);
      // A new link replaces the known one for the same address, so each address keeps its latest
      // link.
      setLinks((known) => [...known.filter(({ email }) => !isIssued(email)), ...issued]);
      // Inviting the earlier addresses again would void their links.
      const remaining = emails.filter((email) => !isIssued(email));
      // With a, b and c typed and a link only for a, the text becomes b and c on separate lines,
      // and b is the address named beside the error.
      setText(remaining.join("\n"));
      setRefusedEmail(remaining[0] ?? "");
    },
    onSuccess: () => setDone(true),
  });

  const max = MAX_INVITATIONS_AT_ONCE;
  const invalid = emails.find((email) => !isEmailAddress(email));
  // Exactly max addresses are still accepted. One more disables submitting, and this message takes
  // precedence over the one about a malformed address.
  const tooMany =
    emails.length > max ? t("members.invite.tooMany", { count: emails.length, max }) : undefined;
  // The links live only in this component's state, so a click outside must not close the view
  // before they are copied.
  if (isDone) {
    return (
      <Dialog open onOpenChange={onClose}>
        <DialogContent aria-describedby={undefined} onInteractOutside={(event) => event.preventDefault()}>
          <DialogHeader>
            <DialogTitle>{t("organizationActions.invitationCreated")}</DialogTitle>
          </DialogHeader>
          <DialogBody>
            <InvitationLinks links={links} />
          </DialogBody>
          <DialogFooter>
            <Button tone="primary" onClick={onClose}>
              {t("common.close")}
            </Button>
          </DialogFooter>
        </DialogContent>
      </Dialog>
    );
  }
  return (
    <FormDialog
      title={t("members.invite")}
      submitLabel={t("members.invite.submit")}
      submitDisabled={emails.length === 0 || tooMany !== undefined}
      busy={invite.isPending}
      error={invite.error && t("common.labelled", { label: refusedEmail, text: invite.error })}
      onClose={onClose}
      onSubmit={() => {
        // Set even when an address is malformed: nothing is sent then, but the field starts to
        // name the first bad address.
        setSubmitted(true);
        if (!invalid) invite.submit({ command: "create", role, emails: text });
      }}
    >
      <Field
        label={t("members.invite.emails")}
        description={t("members.invite.emailsHint", { max })}
        error={
          tooMany ?? (wasSubmitted && invalid ? t("members.invite.invalid", { email: invalid }) : undefined)
        }
      >
        <Textarea
          rows={4}
          spellCheck={false}
          readOnly={invite.isPending}
          value={text}
          onValueChange={setText}
        />
      </Field>
      <Field label={t("members.field.role")}>
        <Select choices={roles} value={role} onValueChange={setRole} />
      </Field>
      {links.length > 0 && <InvitationLinks links={links} />}
    </FormDialog>
  );
}
