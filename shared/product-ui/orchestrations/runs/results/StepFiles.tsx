import { useOrchestrationsScreen } from "../../context.ts";
import { filesOfStep } from "./outputFiles.ts";

/** The files that a step has taken or made, and those that its text links to. */
export function StepFiles({
  files,
  text,
  workItemId,
}: {
  readonly files?: unknown;
  readonly text: string;
  /** The task to which they belong. */
  readonly workItemId?: string;
}) {
  const { FileCards } = useOrchestrationsScreen();
  const shown = filesOfStep(files, text);
  return shown.length > 0 && <FileCards files={shown} workItemId={workItemId} />;
}
