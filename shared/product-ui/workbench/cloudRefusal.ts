import type { Translate } from "@corvane/localization";

/** What the choice of the cloud shows in a workspace that doesn't have it. */
export const cloudRefusal = (t: Translate) => ({
  disabled: true,
  description: t("desktop.workbench.execution.cloudRefused"),
});
