/*
 * Lists what is missing from a result as one warning line per omission, followed by whatever the
 * caller offers as a remedy.
 */
import { omissionTexts, type Omission } from "@corvane/client-sdk/results/omissions.ts";
import type { ReactNode } from "react";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";

interface OmissionsProps {
  readonly omissions: readonly Omission[] | undefined;
  /** What can be done about them. */
  readonly children?: ReactNode;
}

/** What a result lacks, below it. */
export function Omissions({ omissions = [], children }: OmissionsProps) {
  const t = useTranslate();
  const format = useFormat();
  // The children disappear too when nothing is missing. Hooks must stay above this return.
  if (omissions.length === 0) return undefined;
  return (
    <div data-slot="omissions" className="text-warning-ink">
      {omissionTexts(omissions, t, format).map((text) => (
        <p key={text}>{text}</p>
      ))}
      {children}
    </div>
  );
}
