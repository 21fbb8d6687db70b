/*
 * Shows the member's profile form together with assistant, security and account actions. The form
 * lays unsaved edits over the loaded records; a save merges them with the newest records, checks
 * once more that nothing moved, and writes through saveProfile. Afterwards both queries are
 * invalidated, and on success the shell and window events carry the new profile to other views.
 * Account settings must load before anything shows, while the preferences may be absent.
 */
import type { AccountCommandRunner } from "@corvane/client-sdk/memberships/accountCommands.ts";
import { isSame } from "@corvane/client-sdk/validation/mergeEdit.ts";
import { Button } from "@corvane/product-ui/components/buttons/Button.tsx";
import { ErrorState } from "@corvane/product-ui/components/feedback/AsyncView.tsx";
import { useInvalidate } from "@corvane/product-ui/data/invalidation.ts";
import { useMutation } from "@corvane/product-ui/data/useMutation.ts";
import { useSharedEdit } from "@corvane/product-ui/data/useSharedEdit.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { PersonalAssistantRow } from "@corvane/product-ui/productSettings/account/PersonalAssistantRow.tsx";
import { ProductAccountSecurityCard } from "@corvane/product-ui/productSettings/account/ProductAccountSecurityCard.tsx";
import {
  ProductSettingsProfileCard,
  type ProfileValues,
} from "@corvane/product-ui/productSettings/account/ProductSettingsProfileCard.tsx";
import { SecuritySection } from "@corvane/product-ui/productSettings/account/SecuritySection.tsx";
import { settingsErrors } from "@corvane/product-ui/productSettings/errors.ts";
import {
  ProductSettingsPanel,
  SettingsLoadState,
} from "@corvane/product-ui/productSettings/ProductSettingsPanel.tsx";
import {
  PRODUCT_PROFILE_UPDATED_EVENT,
  PRODUCT_WORK_MESSAGE_AVATARS_UPDATED_EVENT,
} from "@corvane/product-ui/profileEvents.ts";
import { useState } from "react";
import { desktopProfileAvatarUrl } from "../../app/avatarUrls.ts";
import { useAccount, useBridge, useWorkspace } from "../../data/pageContext.ts";
import { useActorSource } from "../../quickCreate/useActorSource.ts";
import { useShell } from "../../shell/context.ts";
import {
  ACCOUNT_SETTINGS_KEY,
  PERSONAL_PREFERENCES_KEY,
  useAccountSettings,
  usePersonalPreferences,
} from "./queries.ts";
import { AssistantLearning } from "./AssistantLearning.tsx";
import { loadProfileRecords, profileFields, saveProfile, type ProfileRecords } from "./saveProfile.ts";

/**
 * The props are the records themselves. Without preferences the assistant row is left out, aboutMe
 * stays undefined, and saveProfile then skips the preferences write.
 */
function ProfileForm(latest: ProfileRecords) {
  const t = useTranslate();
  const bridge = useBridge();
  const account = useAccount();
  const { id: workspaceId, slug: workspaceSlug } = useWorkspace();
  const shell = useShell();
  const invalidate = useInvalidate();
  const actors = useActorSource();
  // Holds only what the member touched, so untouched fields follow the records when those are
  // loaded again.
  const [edits, setEdits] = useState<Partial<ProfileValues>>({});
  const { profile, preferences } = latest;
  const fieldsOf = (records: ProfileRecords) =>
    profileFields(records, account.displayName, t("common.currentAccount"));

  // The avatar starts as undefined because it stands for a newly picked picture, not the stored
  // one.
  const initial: ProfileValues = { ...fieldsOf(latest), avatar: undefined };
  const values = { ...initial, ...edits };
  // Looks only at the names given, so an empty object never differs. Values are compared by
  // identity, which is why the assistant row puts back the initial object when the same assistant
  // is picked again; a different object with the same id would count as an edit.
  const differs = (next: Partial<ProfileValues>) =>
    Object.entries(next).some(([name, value]) => value !== initial[name as keyof ProfileValues]);

  // Drops all edits once each is back at its start: changing "Ann" to "Anna" and back to "Ann"
  // leaves the form clean. While any one differs, the whole set is kept.
  const change = (next: Partial<ProfileValues>) => setEdits(differs(next) ? next : {});

  // The picked picture stays out of the shared edit, since the fields read from the records have
  // no counterpart to compare it with.
  const { avatar, ...fields } = values;
  // Passing the shown records means that preferences are fetched only if the form had them.
  const load = () => loadProfileRecords(bridge, workspaceId, latest);
  // A label is either plain text or a pair of a label and a function that puts the value into
  // words. For a preset, the last two characters become its number, so one ending in "07" reads as
  // 7.
  const write = useSharedEdit(latest, fields, {
    fieldsOf,
    load,
    labels: {
      displayName: t("settings.profile.name"),
      gender: [t("settings.profile.gender"), (gender) => t(`settings.profile.gender.${gender}`)],
      avatarPreset: [
        t("settings.profile.avatarAlt"),
        (preset) => preset && t("settings.profile.preset", { number: Number(preset.slice(-2)) }),
      ],
      phoneNumber: t("members.detail.phoneNumber"),
      aboutMe: t("settings.profile.about"),
      assistant: [t("settings.profile.personalAssistant"), (assistant) => assistant?.name ?? ""],
    },
  });
  const save = useMutation(
    async () => {
      try {
        // The callback gets the merged values and the records they were merged with, which need
        // not be the ones this render shows.
        return await write(async (merged, newest) => {
          // Loaded again right before writing, so that a change made since the merge is noticed.
          // The save also takes its versions from these records.
          const stored = await load();
          // Not all that the form writes has a version to refuse it.
          if (!isSame(fieldsOf(stored), fieldsOf(newest))) throw new Error("VERSION_CONFLICT");
          // A newly picked picture clears the preset, so the two are not sent together; without
          // one, the merged preset stands.
          return saveProfile(bridge, workspaceId, stored, {
            ...merged,
            avatarPreset: avatar ? "" : merged.avatarPreset,
            avatar,
          });
        });
      } finally {
        // Also after a failure, as a part may be saved.
        await invalidate(ACCOUNT_SETTINGS_KEY, PERSONAL_PREFERENCES_KEY);
      }
    },
    {
      errors: settingsErrors,
      inlineError: true,
      successMessage: t("desktop.settings.profileSaved"),
      // Runs after the awaited invalidation, so the edits are not dropped before that has
      // finished. When the save fails they stay, and the member can try again.
      onSuccess(saved) {
        setEdits({});
        shell.updateAppearance(saved.appearance);
        shell.updateProfile(saved);
        const detail = {
          workspaceSlug,
          actorId: saved.id,
          avatarPreset: saved.avatarPreset ?? null,
          gender: saved.gender,
        };
        // The account settings query listens to this event too, so sending it also marks that
        // query as out of date.
        dispatchEvent(new Event(PRODUCT_PROFILE_UPDATED_EVENT));
        dispatchEvent(new CustomEvent(PRODUCT_WORK_MESSAGE_AVATARS_UPDATED_EVENT, { detail }));
      },
    },
  );

  // The stored picture is shown only while the preset is unchanged. Picking another preset hides
  // it at once, before anything is saved, and a newly picked picture's preview comes before both.
  const storedAvatar = values.avatarPreset === initial.avatarPreset ? profile.avatar : undefined;
  return (
    <ProductSettingsProfileCard
      stableId={profile.id}
      values={values}
      avatarUrl={
        values.avatar?.preview ?? (storedAvatar && desktopProfileAvatarUrl(workspaceId, storedAvatar))
      }
      employeeNumber={profile.employeeNumber}
      phoneChanged={values.phoneNumber !== initial.phoneNumber}
      dirty={differs(edits)}
      busy={save.isPending}
      error={save.errorText}
      onChange={(next) => change({ ...edits, ...next })}
      onSave={save.mutate}
      onDiscard={() => {
        // An empty set never differs, so this clears all edits; the reset then removes the error
        // of the last attempt.
        change({});
        save.reset();
      }}
    >
      {preferences && (
        <PersonalAssistantRow
          enabled={preferences.personalAssistantEnabled}
          assistant={values.assistant}
          actors={actors}
          busy={save.isPending}
          onChange={(picked) =>
            change({ ...edits, assistant: picked?.id === initial.assistant?.id ? initial.assistant : picked })
          }
        />
      )}
    </ProductSettingsProfileCard>
  );
}

/**
 * Failed preferences do not block the page: the form still works on the profile, with an error and
 * a retry beneath it. The learning folders appear only when the assistant is enabled and one is
 * chosen.
 */
export function ProfileSection() {
  const t = useTranslate();
  const { identity, memberships } = useBridge();
  const { id } = useWorkspace();
  const { updateAuth, revisitOnboarding } = useShell();
  const settings = useAccountSettings();
  const preferences = usePersonalPreferences();
  // The auth state changes only once logout has succeeded; until then isPending keeps the security
  // section busy.
  const signOut = useMutation(() => identity.logout(), { onSuccess: (state) => updateAuth(state) });
  // Binds the workspace id, so the card passes only the command.
  const accountCommand = ((command) => memberships.accountCommand(id, command)) as AccountCommandRunner;
  const actions = <Button onClick={revisitOnboarding}>{t("settings.profile.revisitOnboarding")}</Button>;
  return (
    <ProductSettingsPanel
      title={t("settings.profile")}
      description={t("settings.profile.description")}
      actions={actions}
    >
      <SettingsLoadState query={settings}>
        {({ profile }) => (
          <>
            <ProfileForm profile={profile} preferences={preferences.data} />
            {!preferences.data && preferences.error !== undefined && (
              <ErrorState
                message={t("desktop.settings.collaborationLoadFailed")}
                onRetry={preferences.refetch}
              />
            )}
            {preferences.data?.personalAssistantEnabled && preferences.data.personalAssistant && (
              <AssistantLearning preferences={preferences.data} onSaved={preferences.setData} />
            )}
            <ProductAccountSecurityCard
              actorId={profile.id}
              accountCommand={accountCommand}
              onSessionEnded={signOut.mutate}
            />
            <SecuritySection
              displayName={profile.displayName}
              busy={signOut.isPending}
              onDisable={async () => updateAuth(await identity.disableAccount())}
              onDelete={async () => updateAuth(await identity.deleteAccount())}
            />
          </>
        )}
      </SettingsLoadState>
    </ProductSettingsPanel>
  );
}
