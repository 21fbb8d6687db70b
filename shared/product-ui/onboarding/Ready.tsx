/*
 * Closes the personalization with pictures of the user and the partner, a title with the user's
 * name, and one button that leaves through `onEnter`. It reads the finished draft and changes
 * nothing in it.
 */
import type { Translate } from "@corvane/localization";
import { Button } from "../components/buttons/Button.tsx";
import type { PersonalizationDraft } from "./personalization.ts";

interface ReadyProps {
  /**
   * Its gender becomes part of a file name. The personalization page opens this screen after
   * checking that one is chosen.
   */
  readonly draft: PersonalizationDraft;
  readonly partnerPath: string;
  readonly assetPath: string;
  readonly enterLabel: string;
  readonly onEnter: () => void;
  readonly translate: Translate;
}

/** The two of them, side by side. */
export function Ready({ draft, partnerPath, assetPath, enterLabel, onEnter, translate: t }: ReadyProps) {
  // A name of spaces counts as none and gets the sentence for an unnamed partner, instead of a
  // sentence with a gap.
  const partner = draft.digitalPartnerIdentity.trim();
  return (
    <div className="my-auto flex flex-col items-center pb-20 text-center text-pretty animate-appear">
      <div className="flex items-end gap-4">
        <img
          src={`${assetPath}/gender-user-${draft.gender}.svg`}
          alt=""
          draggable={false}
          className="size-32 rounded-full bg-accent-soft"
        />
        <img
          src={`${partnerPath}/${draft.digitalPartnerAvatar}.png`}
          alt=""
          draggable={false}
          className="size-44 animate-float"
        />
      </div>
      <h1 className="mt-8 text-2xl font-semibold tracking-tight">
        {t("personalization.ready.title", { name: draft.displayName.trim() })}
      </h1>
      <p className="mt-2 text-muted">
        {partner === ""
          ? t("personalization.ready.unnamedPartner")
          : t("personalization.ready.partner", { partner })}
      </p>
      <Button autoFocus tone="primary" size="large" className="mt-8 min-w-48" onClick={onEnter}>
        {enterLabel}
      </Button>
    </div>
  );
}
