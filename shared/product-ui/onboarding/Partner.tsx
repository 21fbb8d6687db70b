/*
 * Draws the partner as a picture that floats above a shadow, with `says` in a speech bubble over
 * it. It keeps no state: the picture's address is put together from `basePath` and `avatar`, and
 * the text is shown as given.
 */
import type { DigitalPartnerAvatar } from "@corvane/client-sdk/agents/digitalPartner.ts";

interface PartnerProps {
  readonly avatar: DigitalPartnerAvatar;
  readonly basePath: string;
  readonly says: string;
}

/** The partner, with a word to the user. */
export function Partner({ avatar, basePath, says }: PartnerProps) {
  // The text and the avatar are also the keys of their elements. A new value therefore mounts a
  // new element, and its appear animation plays again.
  return (
    <div data-slot="partner" className="flex w-fit flex-col items-center">
      <p
        key={says}
        className="relative mb-4 rounded-xl border border-line bg-surface px-4 py-2.5 text-center shadow-raised animate-appear"
      >
        {says}
        <span
          aria-hidden="true"
          className="absolute -bottom-1.5 left-1/2 size-3 -translate-x-1/2 rotate-45 rounded-sm border-r border-b border-line bg-surface"
        />
      </p>
      <div className="relative animate-float">
        <img
          key={avatar}
          src={`${basePath}/${avatar}.png`}
          alt=""
          draggable={false}
          className="size-32 animate-appear beside:size-52 low:size-32"
        />
      </div>
      <span aria-hidden="true" className="mt-1 h-2.5 w-24 rounded-[50%] bg-ink/10 blur-xs" />
    </div>
  );
}
