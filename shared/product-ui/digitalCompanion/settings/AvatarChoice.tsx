/*
 * Shows the known avatars as a radio group, one tile each with picture, translated name and a
 * check mark on the chosen one. The choice is not kept here: a click goes out through onChoose,
 * and the mark moves once the parent passes a new `value`.
 */
import {
  digitalPartnerAvatars,
  type DigitalPartnerAvatar,
} from "@corvane/client-sdk/agents/digitalPartner.ts";
import Check from "lucide-react/icons/check";
import * as RadioGroup from "radix-ui/radio-group";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { DigitalCompanionAvatar } from "../DigitalCompanionAvatar.tsx";

interface AvatarChoiceProps {
  /**
   * Should be one of digitalPartnerAvatars; any other value leaves all tiles unchecked.
   */
  readonly value: DigitalPartnerAvatar;
  readonly disabled: boolean;
  /**
   * Radix reports a plain string. The cast to the avatar type holds because the items take their
   * values from digitalPartnerAvatars alone.
   */
  readonly onChoose: (avatar: DigitalPartnerAvatar) => void;
}

export function AvatarChoice({ value, disabled, onChoose }: AvatarChoiceProps) {
  const t = useTranslate();
  return (
    <RadioGroup.Root
      aria-label={t("desktop.digitalCompanion.avatar")}
      value={value}
      disabled={disabled}
      onValueChange={(avatar) => onChoose(avatar as DigitalPartnerAvatar)}
      className="grid grid-cols-2 gap-2 @md:grid-cols-3 @xl:grid-cols-5"
    >
      {digitalPartnerAvatars.map((avatar) => (
        <RadioGroup.Item
          key={avatar}
          value={avatar}
          className="relative flex flex-col items-center rounded-lg border border-line px-2 pt-3 pb-2 text-sm transition-colors hover:bg-fill/60 disabled:opacity-60 data-[state=checked]:border-accent-ink data-[state=checked]:bg-accent-soft"
        >
          <RadioGroup.Indicator className="absolute top-1.5 right-1.5 grid size-4 place-items-center rounded-full bg-accent text-on-accent">
            <Check aria-hidden="true" className="size-3" />
          </RadioGroup.Indicator>
          <DigitalCompanionAvatar avatar={avatar} className="size-18" />
          {t(`desktop.digitalCompanion.avatar.${avatar}`)}
        </RadioGroup.Item>
      ))}
    </RadioGroup.Root>
  );
}
