/*
 * Gives the skill controls their commands, with the confirmations, busy state and toasts that
 * belong to them. Each command becomes an action that goes through `start`, which refuses it while
 * the same skill is busy and otherwise hands it to one shared mutation. The pending inputs of that
 * mutation are the only record of what is running, and both `isBusy` and `isEnabled` read from it.
 */
import type { SkillRow } from "@corvane/client-sdk/skills/pageModels.ts";
import { pickFiles } from "../attachments/pickFiles.ts";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import { AVATAR_MEDIA_TYPES } from "../components/identity/avatarFromFile.ts";
import { useConfirm } from "../components/overlays/useConfirm.tsx";
import { useMutation } from "../data/useMutation.ts";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import type { SkillActions } from "./actions.ts";
import { skillAvatarDataUrl } from "./avatarFile.ts";
import { isAlreadyAdded, isNameTakenInHub, skillOperationError } from "./errors.ts";

interface Command {
  readonly skill: SkillRow;
  /** Resolves to its notice, if it has one. */
  readonly perform: () => Promise<string | undefined>;
  /** What the skill's switch shows meanwhile. */
  readonly enabled?: boolean;
}

/** What can be done to a skill without a form. A skill takes one command at a time, and each ends in a toast. */
export function useSkillCommands(actions: SkillActions) {
  const t = useTranslate();
  const format = useFormat();
  const confirm = useConfirm();
  // Commands on different skills may overlap; `start` keeps those on the same skill apart.
  const { run, pendingInputs } = useMutation(({ perform }: Command) => perform(), {
    concurrent: true,
    inlineError: true,
    // Without a notice, success is silent.
    onSuccess: (notice) => notice && productToast.success(notice),
    // A skill that was already added is no failure to the user, so it gets a hint and not an
    // error.
    onError: (error) =>
      isAlreadyAdded(error)
        ? productToast.info(t("skills.skillHub.addedHint"))
        : productToast.error(skillOperationError(error, t)),
  });
  // Compares ids, since a reload can replace the row object while its command runs.
  const pending = ({ id }: SkillRow) => pendingInputs.find(({ skill }) => skill.id === id);

  // Wraps the action without calling it, so a refused command has no effect and yields false.
  async function start(skill: SkillRow, action: () => Promise<unknown>, notice?: string, enabled?: boolean) {
    // False is a cancelled save dialog.
    const perform = async () => ((await action()) === false ? undefined : notice);
    return !pending(skill) && run({ skill, perform, enabled });
  }

  const confirmDeletion = (title: string) =>
    confirm({
      title,
      description: t("common.irreversible"),
      confirmLabel: t("common.delete"),
      dangerous: true,
    });

  return {
    isBusy: (skill: SkillRow) => pending(skill) !== undefined,
    // The target value of a running switch wins over the row. Turning off an enabled skill shows
    // off at once, and since the pending entry goes when the command ends, a failure falls back to
    // the row's value. Commands that set no `enabled` leave the row's value in view.
    isEnabled: (skill: SkillRow) => pending(skill)?.enabled ?? skill.enabled,

    setEnabled: (skill: SkillRow, enabled: boolean) => {
      const { name, layer, runtimeName = "" } = skill;
      // Built-in skills are switched by runtime name, the others by their row.
      const action = () =>
        layer === "builtin"
          ? actions.updateBuiltinSkillAutoInvocation(runtimeName, enabled)
          : actions.updateSkillEnabled(skill, enabled);
      void start(
        skill,
        action,
        t(enabled ? "skills.enabledNotice" : "skills.disabledNotice", { name }),
        enabled,
      );
    },

    changeAvatar: (skill: SkillRow) =>
      void pickFiles({ multiple: false, accept: AVATAR_MEDIA_TYPES.join(",") }).then((files) => {
        const file = files?.[0];
        if (!file) return;
        // The image is read inside the action, so the skill is busy meanwhile and an unreadable
        // image ends in the error toast.
        const action = async () => actions.updateSkillAvatar(skill, await skillAvatarDataUrl(file));
        void start(skill, action, t("skills.avatar.updated", { name: skill.name }));
      }),

    download: (skill: SkillRow) =>
      void start(skill, () => actions.downloadSkill(skill), t("skills.exported")),

    downloadFile: (skill: SkillRow, path: string) =>
      void start(skill, () => actions.downloadFile(skill, path)),

    // Both questions are asked inside the action, so the skill stays busy while a dialog is open.
    publish: (skill: SkillRow) => {
      const { name } = skill;
      const publish = async () => {
        const files = await actions.keyFilesOf(skill);
        // Starts with every key file left out; only the dangerous choice empties it.
        let leftOut = files;
        const isMeant =
          files.length === 0 ||
          (await confirm({
            title: t("skills.skillHub.keysTitle", { name }),
            description: t("skills.skillHub.keysDetail", { files: format.list(files) }),
            confirmLabel: t("skills.skillHub.publishWithoutKeys"),
            dangerousChoice: {
              label: t("skills.skillHub.publishWithKeys"),
              onChoose: () => (leftOut = []),
            },
          }));
        // `start` reads false as cancelled and shows no notice.
        if (!isMeant) return false;
        try {
          // The `await` is needed: without it a rejection would skip the catch below, and the
          // offer to replace would never come.
          return await actions.publishSkill(skill, false, leftOut);
        } catch (failure) {
          // Only a taken name leads to the second question. Any other failure goes on to the error
          // toast.
          if (!isNameTakenInHub(failure)) throw failure;
          const isConfirmed = await confirm({
            title: t("skills.skillHub.replaceTitle", { name }),
            description: t("skills.skillHub.replaceDetail"),
            confirmLabel: t("skills.skillHub.replace"),
          });
          // Keeps the earlier choice about keys, so that is not asked twice. A refusal gives
          // false, again without a notice.
          return isConfirmed && actions.publishSkill(skill, true, leftOut);
        }
      };
      void start(skill, publish, t("skills.skillHub.submittedNotice"));
    },

    addFromHub: (skill: SkillRow) =>
      void start(
        skill,
        () => actions.addMarketSkill(skill),
        t("skills.skillHub.addedNotice", { name: skill.name }),
      ),

    // Has no notice, so only a failure is reported.
    assignCategory: (skill: SkillRow, categoryId: string) =>
      void start(skill, () => actions.assignSkillHubCategory(skill, categoryId)),

    // Asks before `start`, so the skill is not busy during the dialog. Whether another command is
    // running is checked after the answer.
    updateFromHub: async (skill: SkillRow) => {
      const { name } = skill;
      const isConfirmed = await confirm({
        title: t("skills.skillHub.updateTitle", { name }),
        description: t("skills.skillHub.updateDetail"),
        confirmLabel: t("skills.skillHub.update"),
      });
      return (
        isConfirmed &&
        start(skill, () => actions.updateFromMarket(skill), t("skills.skillHub.updatedNotice", { name }))
      );
    },

    remove: async (skill: SkillRow) =>
      (await confirmDeletion(t("skills.detail.deleteTitle", { name: skill.name }))) &&
      start(skill, () => actions.deleteSkill(skill), t("skills.detail.deleted")),

    removeFile: async (skill: SkillRow, name: string) =>
      (await confirmDeletion(t("skills.detail.deleteFileTitle", { name }))) &&
      start(skill, () => actions.deleteFile(skill, name), t("skills.detail.fileDeleted")),

    // Returns the promise from `start`, so a caller can wait for the save.
    saveFile: (skill: SkillRow, file: Parameters<SkillActions["upsertFile"]>[1]) =>
      start(skill, () => actions.upsertFile(skill, file, false), t("skills.detail.fileSaved")),
  };
}

export type SkillCommands = ReturnType<typeof useSkillCommands>;
