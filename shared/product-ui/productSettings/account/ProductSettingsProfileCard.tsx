/*
 * Renders the profile form, whose draft lives in the parent. Each field sends a partial change
 * through onChange and shows what comes back in values. The save bar sits inside the form, so its
 * button takes the same path as the Enter key: the submit handler checks the phone number and only
 * then calls onSave. Whether the draft is dirty, saving or has failed is told from outside.
 */
import { profileGenders, type ProfileGender } from "@corvane/client-sdk/identity/profile.ts";
import { useState, type ReactNode } from "react";
import { FormError } from "../../components/forms/FormError.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { SettingsRow, SettingsSection } from "../../components/layout/Settings.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { SaveBar } from "../SaveBar.tsx";
import type { AssistantChoice } from "./PersonalAssistantRow.tsx";
import { ProductProfileAvatarPicker, type AvatarChoice } from "./ProductProfileAvatarPicker.tsx";

/**
 * Limits the input and stands as the total beside the counter. The counter goes by code points, so
 * an emoji that takes two units in a string adds one.
 */
const MAX_ABOUT_ME = 2000;

/** Empty, or 5 to 20 digits with the usual separators. */
const isPhoneNumber = (text: string) => /^(?:\+?[ ()./-]*(?:\d[ ()./-]*){5,20})?$/.test(text.trim());

/**
 * Includes the avatar fields, so the avatar picker can be given onChange directly: its choice is
 * already a valid partial change.
 */
export interface ProfileValues extends AvatarChoice {
  readonly displayName: string;
  readonly gender: ProfileGender;
  readonly phoneNumber: string;
  /** Undefined until the preferences have loaded. */
  readonly aboutMe: string | undefined;
  /**
   * Not shown by this card itself; a row for it can come in through children.
   */
  readonly assistant: AssistantChoice | null;
}

interface ProductSettingsProfileCardProps {
  readonly stableId: string;
  readonly values: ProfileValues;
  /**
   * The picture to show. The card doesn't read the picked file in values, so a new picture is seen
   * only once the parent passes a URL for it here.
   */
  readonly avatarUrl: string | undefined;
  /**
   * Shown but not editable. Only undefined brings up the "not set" text; an empty string would be
   * shown as it is.
   */
  readonly employeeNumber: string | undefined;
  /**
   * While false, the number isn't checked, so a stored one that the pattern would refuse doesn't
   * keep the member from saving other fields.
   */
  readonly phoneChanged: boolean;
  readonly dirty: boolean;
  readonly busy: boolean;
  /** Why the last save has failed. */
  readonly error: string | undefined;
  readonly onChange: (change: Partial<ProfileValues>) => void;
  readonly onSave: () => void;
  readonly onDiscard: () => void;
  /** Further rows. */
  readonly children?: ReactNode;
}

export function ProductSettingsProfileCard(props: ProductSettingsProfileCardProps) {
  const { stableId, values, avatarUrl, employeeNumber, phoneChanged, dirty, busy, onChange } = props;
  const { displayName, gender, phoneNumber, aboutMe, avatarPreset } = values;
  const t = useTranslate();
  // Tells whether the last submit was refused over the phone number. The error also needs the
  // number to be invalid now, so it goes as soon as the number is corrected, without another
  // submit.
  const [phoneRefused, setPhoneRefused] = useState(false);
  // A changed "12-34" has four digits and is refused, "+81 3-1234" has seven and passes, and an
  // emptied field passes too.
  const isPhoneInvalid = phoneChanged && !isPhoneNumber(phoneNumber);
  return (
    <form
      data-account-profile-dirty={dirty}
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        // Written on each submit, so a good number also resets an earlier refusal.
        setPhoneRefused(isPhoneInvalid);
        // Tests the computed value and not phoneRefused, which keeps its old value until the next
        // render.
        if (!isPhoneInvalid) props.onSave();
      }}
    >
      <SettingsSection title={t("settings.profile.basics")}>
        <ProductProfileAvatarPicker
          {...{ stableId, gender, avatarUrl, avatarPreset, onChange }}
          name={displayName}
          disabled={busy}
        />
        <SettingsRow label={t("settings.profile.name")} description={t("members.detail.displayNameHint")}>
          <Input
            maxLength={100}
            readOnly={busy}
            value={displayName}
            onValueChange={(next) => onChange({ displayName: next })}
          />
        </SettingsRow>
        <SettingsRow label={t("settings.profile.gender")}>
          <SegmentedControl
            aria-label={t("settings.profile.gender")}
            choices={profileGenders.map((value) => ({ value, label: t(`settings.profile.gender.${value}`) }))}
            disabled={busy}
            value={gender}
            onValueChange={(next) => onChange({ gender: next })}
          />
        </SettingsRow>
        <SettingsRow
          label={t("members.detail.phoneNumber")}
          error={phoneRefused && isPhoneInvalid ? t("settings.profile.phoneInvalid") : undefined}
        >
          <Input
            type="tel"
            maxLength={32}
            readOnly={busy}
            value={phoneNumber}
            onValueChange={(next) => onChange({ phoneNumber: next })}
          />
        </SettingsRow>
        <SettingsRow
          label={t("members.detail.employeeNumber")}
          description={t("settings.profile.employeeNumberHint")}
        >
          <span className="text-muted">{employeeNumber ?? t("settings.profile.notSet")}</span>
        </SettingsRow>
        <SettingsRow
          stacked
          label={t("settings.profile.about")}
          description={t("settings.profile.aboutHint")}
        >
          <Textarea
            maxLength={MAX_ABOUT_ME}
            placeholder={t("settings.profile.aboutPlaceholder")}
            disabled={aboutMe === undefined}
            readOnly={busy}
            value={aboutMe ?? ""}
            onValueChange={(next) => onChange({ aboutMe: next })}
          />
          <p className="mt-1 text-right text-xs text-muted tabular-nums">
            {Array.from(aboutMe ?? "").length}/{MAX_ABOUT_ME}
          </p>
        </SettingsRow>
        {props.children}
      </SettingsSection>
      <FormError text={props.error} className="pt-3" />
      <SaveBar
        label={t("settings.profile.update")}
        dirty={dirty}
        busy={busy}
        invalid={displayName.trim() === ""}
        onDiscard={props.onDiscard}
      />
    </form>
  );
}
