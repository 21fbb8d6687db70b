/*
 * Holds what settings tabs have in common: the page frame, a bordered list, the view for loading
 * and failure, and the note on saving. None of it keeps state; the tabs pass everything in.
 */
import type { MessageKey } from "@corvane/localization";
import Check from "lucide-react/icons/check";
import type { ComponentProps, ReactNode } from "react";
import { AsyncView } from "../components/feedback/AsyncView.tsx";
import { Spinner } from "../components/feedback/Spinner.tsx";
import { Page, PageBody, PageHeader } from "../components/layout/Page.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { settingsErrors } from "./errors.ts";

/**
 * Further `div` props go to the Page. `title` is taken out for the header and so doesn't become a
 * tooltip.
 */
interface ProductSettingsPanelProps extends ComponentProps<"div"> {
  readonly title: string;
  readonly description?: ReactNode;
  readonly actions?: ReactNode;
}

/** The frame of a settings tab: a heading above one reading column. */
export function ProductSettingsPanel({
  title,
  description,
  actions,
  children,
  ...rest
}: ProductSettingsPanelProps) {
  return (
    <Page {...rest}>
      <PageHeader title={title} description={description} actions={actions} className="max-w-212" />
      <PageBody narrow>{children}</PageBody>
    </Page>
  );
}

/**
 * The props come last, so a `className` passed in replaces these classes.
 */
export const SettingsList = (props: ComponentProps<"ul">) => (
  <ul className="divide-y divide-line rounded-lg border border-line" {...props} />
);

/** Loading and failure as every settings tab shows them. */
export function SettingsLoadState<Data>({
  fallback = "desktop.settings.unavailable",
  ...props
}: Omit<ComponentProps<typeof AsyncView<Data>>, "errors"> & { readonly fallback?: MessageKey }) {
  // `fallback` comes after the spread so that it wins over one in `settingsErrors`.
  return <AsyncView {...props} errors={{ ...settingsErrors, fallback }} />;
}

/** Stands in for the save button of a tab that saves each change at once. */
export function SaveStatus({ saving, saved }: { readonly saving: boolean; readonly saved: boolean }) {
  const t = useTranslate();
  // Saving takes precedence over saved. The paragraph stays when it is empty, as screen readers
  // announce changes within a status region that already exists.
  return (
    <p role="status" className="flex items-center gap-1.5 text-sm text-muted">
      {saving ? <Spinner /> : saved && <Check aria-hidden="true" className="size-4 text-success-ink" />}
      {saving ? t("settings.status.saving") : saved && t("settings.status.saved")}
    </p>
  );
}
