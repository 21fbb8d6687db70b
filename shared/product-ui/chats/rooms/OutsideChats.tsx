/*
 * Shows the outside chats a room is bound to and lets the user add or remove such bindings. The
 * list comes in as a prop and no copy of it is kept here, so each successful write ends in
 * `onSaved`, through which the caller is told to bring in fresh bindings. Adding goes through a
 * dialog that exists only while it is open and sends its five values in one call. Removing starts
 * at a row, asks for confirmation and then sends the id of the binding.
 */
import {
  EXTERNAL_CHAT_DIRECTIONS,
  EXTERNAL_CHAT_PROVIDERS,
  type ExternalChatBinding,
} from "@corvane/client-sdk/groupChats/records.ts";
import Plus from "lucide-react/icons/plus";
import X from "lucide-react/icons/x";
import { useState } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { chatErrors } from "../errors.ts";
import { DetailsSection } from "./DetailsSection.tsx";
import { useRoomsScreen } from "./screen.ts";

interface BindingsProps {
  readonly roomId: string;
  readonly onSaved: () => void;
}

/**
 * Holds the five values in its own state and hands them to the API when the form is submitted.
 * Submitting is off while any of the three text fields is blank: a name of two spaces trims to ""
 * and keeps the button disabled. The two selects need no such check, since they start with a
 * value.
 */
function BindingDialog({ roomId, onSaved, onClose }: BindingsProps & { readonly onClose: () => void }) {
  const t = useTranslate();
  const { api } = useRoomsScreen();
  const [provider, setProvider] = useState<ExternalChatBinding["provider"]>("FEISHU");
  const [direction, setDirection] = useState<ExternalChatBinding["direction"]>("BIDIRECTIONAL");
  const [displayName, setDisplayName] = useState("");
  const [installationId, setInstallationId] = useState("");
  const [externalChatId, setExternalChatId] = useState("");
  // The write is a closure over the current state, so a submit sends what the fields hold at that
  // render. `roomId` is passed apart from the values because it names the room that gets the
  // binding.
  const form = useWriteForm(
    () =>
      api.createExternalBinding(roomId, { provider, direction, displayName, installationId, externalChatId }),
    {
      errors: { ...chatErrors, fallback: "groupChat.external.createFailed" },
      successMessage: t("groupChat.external.created"),
      onClose,
      // Runs only after a successful write, so after a failure the dialog stays with what was
      // typed. The caller is told first, then the dialog is closed.
      onSuccess() {
        onSaved();
        onClose();
      },
    },
  );
  return (
    <FormDialog
      {...form}
      title={t("groupChat.external.add")}
      submitLabel={t("common.add")}
      submitDisabled={[displayName, installationId, externalChatId].some((text) => text.trim() === "")}
    >
      <Field label={t("groupChat.external.provider")}>
        <Select
          value={provider}
          onValueChange={setProvider}
          choices={EXTERNAL_CHAT_PROVIDERS.map((value) => ({
            value,
            label: t(`groupChat.external.${value}`),
          }))}
        />
      </Field>
      <Field label={t("common.name")}>
        <Input autoFocus value={displayName} onValueChange={setDisplayName} />
      </Field>
      <Field label={t("groupChat.external.installation")}>
        <Input value={installationId} onValueChange={setInstallationId} />
      </Field>
      <Field label={t("groupChat.external.chat")}>
        <Input value={externalChatId} onValueChange={setExternalChatId} />
      </Field>
      <Field label={t("groupChat.external.direction")}>
        <Select
          value={direction}
          onValueChange={setDirection}
          choices={EXTERNAL_CHAT_DIRECTIONS.map((value) => ({
            value,
            label: t(`groupChat.external.${value}`),
          }))}
        />
      </Field>
    </FormDialog>
  );
}

/** The chats of other services that the room's messages go to and come from. */
export function OutsideChats({
  roomId,
  bindings,
  onSaved,
}: BindingsProps & { readonly bindings: readonly ExternalChatBinding[] }) {
  const t = useTranslate();
  const { api } = useRoomsScreen();
  const confirm = useConfirm();
  // The dialog is mounted only while this is true. Closing it drops its state, so the next opening
  // starts with empty fields and the default provider and direction.
  const [isAdding, setAdding] = useState(false);
  // Takes the binding's id as its input, which is what lets each row look itself up in
  // `pendingInputs`. With removals of "a" and "b" under way, those two rows are busy and a row "c"
  // is not.
  const remove = useMutation((bindingId: string) => api.removeExternalBinding(roomId, bindingId), {
    errors: { ...chatErrors, fallback: "groupChat.external.removeFailed" },
    successMessage: t("groupChat.external.removed"),
    onSuccess: onSaved,
  });
  // Nothing is sent unless the question is confirmed. The name goes into the title so that the
  // user sees which binding is meant, while the removal itself goes by id, since nothing here
  // keeps two bindings from having the same name.
  async function askToRemove({ id, displayName: name }: ExternalChatBinding) {
    const title = t("groupChat.external.removeTitle", { name });
    if (await confirm({ title, confirmLabel: t("common.remove"), dangerous: true })) remove.mutate(id);
  }
  return (
    <DetailsSection
      title={t("groupChat.external.title")}
      action={
        <IconButton
          size="compact"
          icon={Plus}
          label={t("groupChat.external.add")}
          onClick={() => setAdding(true)}
        />
      }
    >
      {bindings.length === 0 && <p className="text-sm text-muted">{t("common.none")}</p>}
      <ul>
        {bindings.map((binding) => (
          <li key={binding.id} className="flex items-center gap-2">
            <span className="truncate">{binding.displayName}</span>
            <span className="grow text-sm text-muted">{t(`groupChat.external.${binding.provider}`)}</span>
            <IconButton
              size="compact"
              icon={X}
              label={t("common.remove")}
              busy={remove.pendingInputs.includes(binding.id)}
              onClick={() => void askToRemove(binding)}
            />
          </li>
        ))}
      </ul>
      {isAdding && <BindingDialog roomId={roomId} onSaved={onSaved} onClose={() => setAdding(false)} />}
    </DetailsSection>
  );
}
