/*
 * Holds the form state shared by creating and editing a squad: its shape, its starting values, its
 * conversion to a command input and the fields that edit it. The path is `draftOf` into the
 * caller's state, partial changes back through `onChange`, and `squadInput` when the caller
 * submits. `SquadFields` keeps no state of its own, so what it shows is what the caller holds.
 */
import type { SquadInput } from "@corvane/client-sdk/squads/commands.ts";
import {
  SQUAD_TEXT_LIMITS,
  type Squad,
  type SquadEditorOptions,
} from "@corvane/client-sdk/squads/records.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { squadRoutingStrategies } from "@corvane/client-sdk/workbench/squads.ts";
import type { ReactNode } from "react";
import { treeChoices } from "../../agents/choices.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { Select } from "../../components/forms/Select.tsx";
import type { PickedAvatar } from "../../components/identity/avatarFromFile.ts";
import { AvatarUploadButton } from "../../components/identity/AvatarUploadButton.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { SquadAvatar } from "../SquadAvatar.tsx";

export interface SquadDraft extends Pick<
  SquadInput,
  "name" | "description" | "instructions" | "leaderId" | "routingStrategy"
> {
  /** Empty for none. */
  readonly organizationId: string;
  /**
   * A newly picked picture: `preview` is what the form shows, `upload` is what gets sent. Absent
   * means that none was picked, also for a squad that already has an avatar.
   */
  readonly avatar?: PickedAvatar;
}

/**
 * Without a squad this gives the blank draft for creation, routed by `CAPABILITY_MATCH`. A missing
 * organization becomes the empty string, which is the value of the picker's "none" choice. The
 * editing dialog also uses this function to read comparable fields from a squad, so a new draft
 * field has to be filled here too.
 */
export const draftOf = (squad?: Squad): SquadDraft => ({
  name: squad?.name ?? "",
  description: squad?.description ?? "",
  instructions: squad?.instructions ?? "",
  leaderId: squad?.leaderId ?? "",
  routingStrategy: squad?.routingStrategy ?? "CAPABILITY_MATCH",
  organizationId: squad?.organizationId ?? "",
});

/**
 * Converts form values to what the command expects. Optional parts are left out entirely instead
 * of being sent empty: spreading `false` or `undefined` adds no key. A draft with the name " Ops
 * ", no organization and no new picture gives the name "Ops" and neither an `organizationId` nor
 * an `avatar` key.
 */
export const squadInput = (draft: SquadDraft, visibility: SquadInput["visibility"]): SquadInput => ({
  name: draft.name.trim(),
  description: trimText(draft.description),
  instructions: trimText(draft.instructions),
  leaderId: draft.leaderId,
  routingStrategy: draft.routingStrategy,
  visibility,
  ...(draft.organizationId !== "" && { organizationId: draft.organizationId }),
  ...(draft.avatar && { avatar: draft.avatar.upload }),
});

interface SquadFieldsProps {
  /**
   * Absent while creating.
   */
  readonly squad?: Squad;
  readonly draft: SquadDraft;
  readonly organizations: SquadEditorOptions["organizations"];
  /**
   * Receives just the changed fields, so the caller must merge them into its draft and not replace
   * it.
   */
  readonly onChange: (change: Partial<SquadDraft>) => void;
  /** The fields that choose the team. */
  readonly children: ReactNode;
}

export function SquadFields({ squad, draft, organizations, onChange, children }: SquadFieldsProps) {
  const t = useTranslate();
  // While creating, the avatar is given an empty id and the name typed so far; while editing, it
  // gets the saved squad, so typing a new name does not alter what it is given. A picked picture's
  // preview is passed in both cases. The text limits come from the SDK's shared constants.
  return (
    <>
      <div className="flex items-start gap-3">
        <Field label={t("common.name")} className="grow">
          <Input
            required
            maxLength={SQUAD_TEXT_LIMITS.name}
            value={draft.name}
            onValueChange={(name) => onChange({ name })}
          />
        </Field>
        <div className="mt-7 flex items-center gap-2">
          <SquadAvatar squad={squad ?? { id: "", name: draft.name }} avatarUrl={draft.avatar?.preview} />
          <AvatarUploadButton
            label={t("squads.uploadAvatar")}
            onPick={(avatar) => onChange({ avatar })}
            onError={() => productToast.error(t("squads.error.avatar"))}
          />
        </div>
      </div>
      <Field label={t("common.description")}>
        <Input
          maxLength={SQUAD_TEXT_LIMITS.description}
          value={draft.description}
          onValueChange={(description) => onChange({ description })}
        />
      </Field>
      {children}
      <div className="grid grid-cols-2 items-start gap-x-4">
        <Field label={t("squads.routing")} description={t(`squads.routingHint.${draft.routingStrategy}`)}>
          <Select
            value={draft.routingStrategy}
            onValueChange={(routingStrategy) => onChange({ routingStrategy })}
            choices={squadRoutingStrategies.map((value) => ({ value, label: t(`squads.routing.${value}`) }))}
          />
        </Field>
        <Field label={t("squads.organization")}>
          <Combobox
            value={draft.organizationId}
            onValueChange={(organizationId) => onChange({ organizationId })}
            choices={[{ value: "", label: t("common.none") }, ...treeChoices(organizations)]}
          />
        </Field>
      </div>
      <Field label={t("squads.instructions")}>
        <Textarea
          autoGrow
          className="max-h-60 min-h-18"
          placeholder={t("squads.instructionsHint")}
          maxLength={SQUAD_TEXT_LIMITS.instructions}
          value={draft.instructions}
          onValueChange={(instructions) => onChange({ instructions })}
        />
      </Field>
    </>
  );
}
