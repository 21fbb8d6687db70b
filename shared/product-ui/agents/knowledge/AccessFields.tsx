/*
 * Edits who may use a knowledge source: a visibility and, for CUSTOM, a list of members. The
 * parent holds the value and gets a whole new access object on each edit. `isCompleteAccess` tells
 * it whether that object can be submitted.
 */
import type { KnowledgeSourceAccess } from "@corvane/client-sdk/knowledge/sourceAccess.ts";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { useMemberChoices } from "../../components/identity/useMemberChoices.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";

/**
 * CUSTOM with no members is the one incomplete state. It arises as soon as CUSTOM is picked,
 * because changing the visibility empties `actorIds`; members picked earlier therefore don't
 * linger under WORKSPACE or OWNER.
 */
export const isCompleteAccess = ({ visibility, actorIds }: KnowledgeSourceAccess): boolean =>
  visibility !== "CUSTOM" || actorIds.length > 0;

export function AccessFields({
  access,
  onChange,
}: {
  readonly access: KnowledgeSourceAccess;
  readonly onChange: (access: KnowledgeSourceAccess) => void;
}) {
  const t = useTranslate();
  const members = useMemberChoices();
  return (
    <>
      <Field label={t("agents.knowledge.access.title")} description={t("agents.knowledge.access.hint")}>
        <Select
          value={access.visibility}
          choices={(["WORKSPACE", "OWNER", "CUSTOM"] as const).map((value) => ({
            value,
            label: t(`agents.knowledge.access.${value}`),
          }))}
          onValueChange={(visibility) => onChange({ visibility, actorIds: [] })}
        />
      </Field>
      {access.visibility === "CUSTOM" && (
        <Field label={t("permissions.members")}>
          <Combobox
            multiple
            placeholder={t("agents.knowledge.access.validation")}
            value={access.actorIds}
            choices={members}
            onValueChange={(actorIds) => onChange({ ...access, actorIds })}
          />
        </Field>
      )}
    </>
  );
}
