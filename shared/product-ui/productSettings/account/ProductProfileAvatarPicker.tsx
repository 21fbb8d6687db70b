/*
 * Shows the member's avatar beside a row of portraits and an upload button. The choice lives in
 * the parent, which gets it through onChange and passes it back as props; only the error text is
 * kept here. Both ways of choosing go through choose, each emptying the other's field, so that a
 * portrait and an own picture are never reported together.
 */
import * as RadioGroup from "radix-ui/radio-group";
import type { PickedAvatar } from "../../components/identity/avatarFromFile.ts";
import { AvatarUploadButton } from "../../components/identity/AvatarUploadButton.tsx";
import { IdentityAvatar } from "../../components/identity/IdentityAvatar.tsx";
import { Portrait, PORTRAIT_COUNT } from "../../components/identity/Portrait.tsx";
import { SettingsRow } from "../../components/layout/Settings.tsx";
import { errorMessage } from "../../data/errorMessage.ts";
import { useShownText } from "../../i18n/useShownText.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { settingsErrors } from "../errors.ts";

/** A member has either a preset or a picture of their own. */
export interface AvatarChoice {
  /** Empty for none. */
  readonly avatarPreset: string;
  /**
   * Undefined when a portrait is chosen, which tells the parent to drop a picture picked before.
   */
  readonly avatar: PickedAvatar | undefined;
}

interface ProductProfileAvatarPickerProps {
  readonly stableId: string;
  readonly name: string;
  readonly gender: string;
  /**
   * While it is set, no portrait is marked as chosen, even if avatarPreset names one.
   */
  readonly avatarUrl: string | undefined;
  /**
   * Matches a portrait by "member-0" and its number counted from one, so index 0 is "member-01".
   * Any value that matches none leaves them all unmarked.
   */
  readonly avatarPreset: string;
  readonly disabled: boolean;
  readonly onChange: (choice: AvatarChoice) => void;
}

export function ProductProfileAvatarPicker(props: ProductProfileAvatarPickerProps) {
  const { stableId, name, gender, avatarUrl, avatarPreset, disabled, onChange } = props;
  const t = useTranslate();
  // Cleared by a call without arguments. A failed upload sets a function of t instead of finished
  // text, which leaves the translating to the hook.
  const [error, setError] = useShownText();
  // Clears the message of an earlier failed upload first, or it would stand beside a choice that
  // has worked.
  function choose(choice: AvatarChoice) {
    setError();
    onChange(choice);
  }
  return (
    <SettingsRow
      stacked
      label={t("settings.profile.avatarAlt")}
      description={t("settings.general.uploadIconHint")}
      error={error}
    >
      <div className="flex flex-wrap items-center gap-x-5 gap-y-3">
        <IdentityAvatar
          identityType="MEMBER"
          stableId={stableId}
          label={name}
          avatarUrl={avatarUrl}
          defaultAvatar={avatarPreset}
          profileGender={gender}
          size="large"
          className="size-14"
        />
        <RadioGroup.Root
          aria-label={t("settings.profile.presets")}
          className="flex grow flex-wrap gap-2"
          disabled={disabled}
          value={avatarUrl ? "" : avatarPreset}
          onValueChange={(preset) => choose({ avatarPreset: preset, avatar: undefined })}
        >
          {Array.from({ length: PORTRAIT_COUNT }, (_, index) => (
            <RadioGroup.Item
              key={index}
              value={`member-0${index + 1}`}
              aria-label={t("settings.profile.preset", { number: index + 1 })}
              className="size-8 overflow-clip rounded-full ring-accent-ink ring-offset-2 ring-offset-surface hover:ring-1 aria-checked:ring-2"
            >
              <Portrait index={index} />
            </RadioGroup.Item>
          ))}
        </RadioGroup.Root>
        <AvatarUploadButton
          label={t("settings.profile.upload")}
          disabled={disabled}
          onPick={(avatar) => choose({ avatarPreset: "", avatar })}
          onError={(failure) => setError((t) => errorMessage(failure, settingsErrors, t))}
        />
      </div>
    </SettingsRow>
  );
}
