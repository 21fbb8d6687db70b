import { useSharedEdit } from "../data/useSharedEdit.ts";
import { useTranslate } from "../i18n/useTranslate.ts";

/** What a workspace's settings say in words. */
export interface WorkspaceTexts {
  readonly name: string;
  readonly slug: string;
  readonly workItemPrefix: string;
  readonly description: string;
  readonly agentContext: string;
}

export interface WorkspaceSource {
  /** Writes what differs from what the user has seen. */
  readonly update: (texts: WorkspaceTexts, seen: WorkspaceTexts) => Promise<unknown>;
  /** The workspace as it stands now. */
  readonly load: () => Promise<WorkspaceTexts>;
}

export const workspaceTexts = ({
  name,
  slug,
  workItemPrefix,
  description,
  agentContext,
}: WorkspaceTexts): WorkspaceTexts => ({ name, slug, workItemPrefix, description, agentContext });

/** Saves a workspace's texts, which two administrators may have open at once. */
export function useWorkspaceEdit(
  workspace: WorkspaceTexts,
  edited: WorkspaceTexts,
  load: WorkspaceSource["load"],
) {
  const t = useTranslate();
  return useSharedEdit(workspace, workspaceTexts(edited), {
    fieldsOf: workspaceTexts,
    load,
    labels: {
      name: t("common.name"),
      slug: t("desktop.workspace.slug"),
      workItemPrefix: t("settings.general.issuePrefix"),
      description: t("common.description"),
      agentContext: t("settings.general.context"),
    },
  });
}
