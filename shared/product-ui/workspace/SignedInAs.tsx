/*
 * Shows the name of the signed-in user, cut off where it is too long for the line, above a text
 * button that calls `onLogout`.
 */
import type { Translate } from "@corvane/localization";
import { TextButton } from "../components/buttons/TextButton.tsx";

interface SignedInAsProps {
  readonly name: string;
  readonly onLogout: () => void;
  readonly translate: Translate;
}

/** Whose workspaces these are, and the way to somebody else's. */
export function SignedInAs({ name, onLogout, translate: t }: SignedInAsProps) {
  return (
    <p className="mt-3 text-muted">
      <span className="block truncate">{name}</span>
      <TextButton className="mt-1" onClick={onLogout}>
        {t("onboarding.logout")}
      </TextButton>
    </p>
  );
}
