import type { ComponentProps, ReactNode } from "react";
import { Page, PageBody, PageHeader } from "../components/layout/Page.tsx";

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
