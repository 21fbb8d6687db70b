/*
 * Draws the settings for who is given a task, and turns the participants setting into rows that
 * can be edited. The value of assignee_mode decides whether one member is chosen, a variable is
 * named, or a list is built. The rows keep no values of their own: a change goes up as a new
 * participant, is put into a new list, and is written through the inspector context, from which
 * the next render reads it.
 */
import type { ComponentResource } from "@corvane/client-sdk/orchestrations/components/component.ts";
import {
  PARTICIPANT_TYPES,
  type TaskParticipant,
} from "@corvane/client-sdk/orchestrations/flow/participants.ts";
import { isOneOf, isRecord, isString } from "@corvane/client-sdk/validation/values.ts";
import { Combobox } from "../../../components/forms/Combobox.tsx";
import { FieldContext } from "../../../components/forms/Field.tsx";
import { Select } from "../../../components/forms/Select.tsx";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { useInspector } from "../context.ts";
import { useSettingLabels } from "../fields/labels.ts";
import { ComponentCatalogFeedback, useResourceChoices } from "../fields/ResourceField.tsx";
import { AddRowButton, RemoveRowButton, removeAt, replaceAt } from "../fields/rows.tsx";
import { Setting } from "../fields/Setting.tsx";
import { SettingRow } from "../fields/SettingRow.tsx";
import { VariableText } from "../text/VariableText.tsx";

/**
 * Names the catalogue to ask for each participant type. The Record type makes the compiler demand
 * an entry here when a type is added to TaskParticipant.
 */
const resources: Record<TaskParticipant["type"], ComponentResource> = {
  MEMBER: "member",
  AGENT: "agent",
  DIGITAL_EMPLOYEE: "digital-employee",
  SQUAD: "squad",
};

/**
 * Edits one participant without knowing its place in the list; the parent binds the index into
 * onChange and onRemove. Choosing another type also empties the id, because the old id belongs to
 * the former type's catalogue.
 */
function ParticipantRow({
  participant,
  onChange,
  onRemove,
}: {
  readonly participant: TaskParticipant;
  readonly onChange: (participant: TaskParticipant) => void;
  readonly onRemove: () => void;
}) {
  const t = useTranslate();
  const { disabled } = useInspector();
  const { optionLabel, fieldLabel } = useSettingLabels();
  // The choices follow the row's current type, so a change from MEMBER to SQUAD asks for squads on
  // the next render.
  const query = useResourceChoices(resources[participant.type]);
  return (
    <div>
      <div className="grid grid-cols-[7rem_1fr_auto] gap-1">
        <Select
          aria-label={t("orchestration.apiConfig.parameterType")}
          disabled={disabled}
          value={participant.type}
          choices={PARTICIPANT_TYPES.map((value) => ({ value, label: optionLabel("participant", value) }))}
          onValueChange={(type) => onChange({ type, id: "" })}
        />
        <Combobox
          aria-label={fieldLabel("participants")}
          disabled={disabled}
          loading={query.isPending}
          value={participant.id || undefined}
          choices={query.data ?? []}
          onOpen={query.refetch}
          onValueChange={(id) => onChange({ ...participant, id })}
        />
        <RemoveRowButton onClick={onRemove} />
      </div>
      <ComponentCatalogFeedback query={query} />
    </div>
  );
}

/** Also lists of an older form, where a text is a member's id. */
const readParticipants = (value: unknown): TaskParticipant[] =>
  (Array.isArray(value) ? (value as readonly unknown[]) : []).map((given) => {
    // An entry that is no record is taken as the id itself: "u1" becomes { type: "MEMBER", id:
    // "u1" }.
    const { type, id } = isRecord(given) ? given : { type: "MEMBER", id: given };
    // An unknown type becomes MEMBER and an id that is no text becomes empty. Nothing is dropped,
    // so each entry given yields one row.
    return { type: isOneOf(type, PARTICIPANT_TYPES) ? type : "MEMBER", id: isString(id) ? id : "" };
  });

function Participants() {
  const t = useTranslate();
  const { values, set, disabled } = useInspector();
  const { fieldLabel } = useSettingLabels();
  const value = values["participants"];
  // The same setting holds a text in this mode and a list in the others. A list left from another
  // mode shows as an empty text here, and a text left from this mode shows as no rows below; the
  // stored value stays until the next edit.
  if (values["assignee_mode"] === "PARTICIPANTS_VARIABLE")
    return (
      <SettingRow field="participants">
        <VariableText
          replaces
          aria-label={fieldLabel("participants")}
          placeholder={t("orchestration.variables.choose")}
          disabled={disabled}
          value={isString(value) ? value : ""}
          onValueChange={(text) => set("participants", text)}
        />
      </SettingRow>
    );
  const participants = readParticipants(value);
  // Writes the whole list as it was read, so the first edit of one row also brings older entries
  // beside it into the type and id form.
  const change = (next: readonly TaskParticipant[]) => set("participants", next);
  return (
    <SettingRow field="participants">
      <FieldContext value={undefined}>
        <div className="grid gap-1.5">
          {participants.map((participant, index) => (
            <ParticipantRow
              key={index}
              participant={participant}
              onChange={(next) => change(replaceAt(participants, index, next))}
              onRemove={() => change(removeAt(participants, index))}
            />
          ))}
          <div>
            <AddRowButton onClick={() => change([...participants, { type: "MEMBER", id: "" }])} />
          </div>
        </div>
      </FieldContext>
    </SettingRow>
  );
}

/**
 * The test is for MEMBER alone: while assignee_mode is unset or has some other value, the
 * participants are shown.
 */
export function MemberPanel() {
  const { values } = useInspector();
  return (
    <>
      <Setting field="task_kind" />
      <Setting field="assignee_mode" />
      {values["assignee_mode"] === "MEMBER" ? <Setting field="member_id" /> : <Participants />}
      <Setting field="approval_rule" />
      <Setting multiline field="instructions" />
    </>
  );
}
