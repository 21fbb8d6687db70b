/*
 * Keeps unsaved edits as a partial record and lays them over the saved companion at each render.
 * The form, the switch and the avatars share one `save`: it puts its changes into the edits,
 * writes them through useSharedEdit, and afterwards removes those that are still what it sent.
 */
import { useState } from "react";
import type { DigitalCompanionUpdate } from "../../../../src/shared/digitalCompanion/types.ts";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { EditConflict, editConflictText } from "../../data/editConflict.ts";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";

export type CompanionConfiguration = DigitalCompanionUpdate;

export interface CompanionSource {
  /** Writes what differs from what the user has seen. */
  readonly onUpdate: (
    configuration: CompanionConfiguration,
    seen: CompanionConfiguration,
  ) => Promise<unknown>;
  /** The companion as it stands now. */
  readonly onLoad: () => Promise<CompanionConfiguration>;
}

type Changes = Partial<CompanionConfiguration>;
type FieldName = keyof CompanionConfiguration;

/**
 * Copies the five fields and leaves behind whatever else the object carries.
 */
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
export function useCompanionDraft(saved: CompanionConfiguration, { onUpdate, onLoad }: CompanionSource) {
  const t = useTranslate();
  const [edits, setEdits] = useState<Changes>({});
  const [busy, setBusy] = useState(false);
  const [conflict, setConflict] = useState<string>();
  const draft = { ...configurationOf(saved), ...edits };
  // An edit typed back to the saved value does not count: with "Mo" saved, an edit of "Mo" leaves
  // `dirty` false.
  const changed = (Object.keys(edits) as FieldName[]).filter((name) => edits[name] !== saved[name]);

  const write = useSharedEdit(saved, draft, {
    fieldsOf: configurationOf,
    load: onLoad,
    labels: {
      enabled: t("desktop.digitalCompanion.showOnDesktop"),
      name: t("desktop.digitalCompanion.name"),
      mission: t("desktop.digitalCompanion.mission"),
      personality: [
        t("desktop.digitalCompanion.personality"),
        (personality) => t(`desktop.digitalCompanion.personality.${personality}`),
      ],
      avatar: [
        t("desktop.digitalCompanion.avatar"),
        (avatar) => t(`desktop.digitalCompanion.avatar.${avatar}`),
      ],
    },
  });

  /** `keep`: what could not be saved stays as it was typed. */
  async function save(changes: Changes, message: string, keep = false): Promise<void> {
    // A call during a running save is dropped, not queued.
    if (busy) return;
    setBusy(true);
    setConflict(undefined);
    // Shows a new switch position or avatar before the write has finished.
    setEdits((last) => ({ ...last, ...changes }));
    // If "Ann" was sent and "Anna" typed since, "Anna" stays. The updater reads `last` because
    // `edits` dates from the render that began the save.
    const drop = () =>
      setEdits((last) => without(last, (name) => name in changes && last[name] === changes[name]));
    try {
      const send = () => write((merged, newest) => onUpdate(merged, configurationOf(newest)), changes);
      await send().catch((error: unknown) => {
        // A switch or a picture says at one click what its user wants, whatever stood there.
        if (keep || !(error instanceof EditConflict)) throw error;
        // Tried once more only; a second conflict goes to the catch below.
        return send();
      });
      // Waits for the write: dropped earlier, the draft would fall back to the old saved value
      // meanwhile.
      drop();
      productToast.success(message);
    } catch (error) {
      // A failed switch or avatar returns to the saved value.
      if (!keep) drop();
      if (error instanceof EditConflict) return setConflict(editConflictText(error, t));
      productToast.error(t("desktop.digitalCompanion.saveFailed"));
    } finally {
      // Runs after the early return for a conflict too.
      setBusy(false);
    }
  }

  return {
    draft,
    busy,
    conflict,
    dirty: changed.length > 0,
    valid: draft.name.trim() !== "" && draft.mission.trim() !== "",
    edit: (changes: Changes) => setEdits((last) => ({ ...last, ...changes })),
    discard: () => {
      setEdits({});
      setConflict(undefined);
    },
    // Sends all edits and keeps them on failure, so nothing typed is lost.
    save: () => save(edits, t("desktop.digitalCompanion.saved"), true),
    setEnabled: (enabled: boolean) =>
      save({ enabled }, t(`desktop.digitalCompanion.${enabled ? "enabled" : "disabled"}`)),
    async selectAvatar(avatar: CompanionConfiguration["avatar"]) {
      // Choosing the avatar already shown writes nothing.
      if (avatar !== draft.avatar) await save({ avatar }, t("desktop.digitalCompanion.saved"));
    },
  };
}
