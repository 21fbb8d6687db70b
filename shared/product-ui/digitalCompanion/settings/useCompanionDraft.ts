import { useState } from "react";
import type { DigitalCompanionUpdate } from "../../../../src/shared/digitalCompanion/types.ts";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";

export type CompanionConfiguration = DigitalCompanionUpdate;

type Changes = Partial<CompanionConfiguration>;
type FieldName = keyof CompanionConfiguration;

export const configurationOf = ({
  enabled,
  name,
  mission,
  personality,
  avatar,
}: CompanionConfiguration): CompanionConfiguration => ({ enabled, name, mission, personality, avatar });

const without = (edits: Changes, isDropped: (name: FieldName) => boolean): Changes =>
  Object.fromEntries(Object.entries(edits).filter(([name]) => !isDropped(name as FieldName)));

/** The saved companion with the user's edits over it. What they haven't touched follows other windows. */
export function useCompanionDraft(
  saved: CompanionConfiguration,
  onUpdate: (configuration: CompanionConfiguration) => Promise<unknown>,
) {
  const t = useTranslate();
  const [edits, setEdits] = useState<Changes>({});
  const [busy, setBusy] = useState(false);
  const draft = { ...configurationOf(saved), ...edits };
  const changed = (Object.keys(edits) as FieldName[]).filter((name) => edits[name] !== saved[name]);

  /** `keep`: what could not be saved stays as it was typed. */
  async function save(changes: Changes, message: string, keep = false): Promise<void> {
    if (busy) return;
    setBusy(true);
    setEdits((last) => ({ ...last, ...changes }));
    const drop = () =>
      setEdits((last) => without(last, (name) => name in changes && last[name] === changes[name]));
    try {
      await onUpdate({ ...configurationOf(saved), ...changes });
      drop();
      productToast.success(message);
    } catch {
      if (!keep) drop();
      productToast.error(t("desktop.digitalCompanion.saveFailed"));
    } finally {
      setBusy(false);
    }
  }

  return {
    draft,
    busy,
    dirty: changed.length > 0,
    valid: draft.name.trim() !== "" && draft.mission.trim() !== "",
    edit: (changes: Changes) => setEdits((last) => ({ ...last, ...changes })),
    discard: () => setEdits({}),
    save: () => save(edits, t("desktop.digitalCompanion.saved"), true),
    setEnabled: (enabled: boolean) =>
      save({ enabled }, t(`desktop.digitalCompanion.${enabled ? "enabled" : "disabled"}`)),
    async selectAvatar(avatar: CompanionConfiguration["avatar"]) {
      if (avatar !== draft.avatar) await save({ avatar }, t("desktop.digitalCompanion.saved"));
    },
  };
}
