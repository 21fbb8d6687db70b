/*
 * Tells whether a text is long enough to fold, and draws the button that asks its parent to
 * switch.
 */
import { TextButton } from "../components/buttons/TextButton.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";

/**
 * The limit ends the split early: with `lines` at 3, a fourth piece makes it true, while exactly
 * three don't.
 */
export const isLongerThan = (text: string, length: number, lines: number): boolean =>
  text.length > length || text.split("\n", lines + 1).length > lines;

interface FoldButtonProps {
  readonly isUnfolded: boolean;
  readonly onChange: (isUnfolded: boolean) => void;
}

/** Below a long message, of which only the beginning shows until then. */
export function FoldButton({ isUnfolded, onChange }: FoldButtonProps) {
  const t = useTranslate();
  return (
    <TextButton aria-expanded={isUnfolded} className="mt-1 text-sm" onClick={() => onChange(!isUnfolded)}>
      {t(`desktop.workbench.transcript.${isUnfolded ? "showLess" : "showAll"}`)}
    </TextButton>
  );
}
