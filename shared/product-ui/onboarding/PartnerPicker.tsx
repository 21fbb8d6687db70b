/*
 * Offers each avatar of `digitalPartnerAvatars` as a picture in a radio group. The choice is
 * controlled: `value` marks the chosen one, and a new choice goes to `onChoose`, whose owner has
 * to pass it back as `value`.
 */
import {
  digitalPartnerAvatars,
  type DigitalPartnerAvatar,
} from "@corvane/client-sdk/agents/digitalPartner.ts";
import type { Translate } from "@corvane/localization";
import * as RadioGroup from "radix-ui/radio-group";

interface PartnerPickerProps {
  readonly value: DigitalPartnerAvatar;
  readonly onChoose: (avatar: DigitalPartnerAvatar) => void;
  readonly basePath: string;
  readonly translate: Translate;
}

/** All partners side by side. The arrow keys go from one to the next. */
export function PartnerPicker({ value, onChoose, basePath, translate: t }: PartnerPickerProps) {
  // Radix reports the choice as a plain string. The cast holds because the items take their values
  // from `digitalPartnerAvatars`. The pictures have an empty `alt`, since each item already
  // carries the avatar's name as its label.
  return (
    <RadioGroup.Root
      data-slot="partner-picker"
      aria-label={t("personalization.partner.look")}
      value={value}
      onValueChange={(next) => onChoose(next as DigitalPartnerAvatar)}
      className="grid grid-cols-[repeat(auto-fill,3.75rem)] gap-1.5"
    >
      {digitalPartnerAvatars.map((avatar) => (
        <RadioGroup.Item
          key={avatar}
          value={avatar}
          aria-label={t(`desktop.digitalCompanion.avatar.${avatar}`)}
          className="rounded-lg border border-transparent p-1 transition-colors hover:bg-fill data-[state=checked]:border-accent-ink data-[state=checked]:bg-accent-soft"
        >
          <img src={`${basePath}/${avatar}.png`} alt="" draggable={false} className="aspect-square w-full" />
        </RadioGroup.Item>
      ))}
    </RadioGroup.Root>
  );
}
