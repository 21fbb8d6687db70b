/*
 * Puts the build assistant beside the orchestration editor for those who may edit, and gives
 * others the plain editor. The assistant's hook decides which session the editor shows: the user's
 * own, or the preview of a proposal, which is read-only and carries marks. The panel keeps working
 * with the user's own session either way. With a preview open, flow and panel become two columns
 * that can be collapsed, and with the panel closed, a launcher lies over the canvas.
 */
import type { OrchestrationResources } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import WandSparkles from "lucide-react/icons/wand-sparkles";
import { useEffect, useId, useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { cn } from "../../components/cn.ts";
import { useStore } from "../../data/store.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useLeaveGuard } from "../../shell/tabs/useLeaveGuard.ts";
import { OrchestrationEditor, type OrchestrationEditorProps } from "../editor/OrchestrationEditor.tsx";
import { AssistantLauncher } from "./AssistantLauncher.tsx";
import { AssistantPanel } from "./AssistantPanel.tsx";
import { CollapseColumnButton, usePersistedColumns } from "./columns.tsx";
import { takeDescription } from "./description.ts";
import { ProposalMarks } from "./ProposalMarks.tsx";
import { useBuildAssistant } from "./useBuildAssistant.ts";

interface AssistedEditorProps extends OrchestrationEditorProps {
  /** What a proposal's open places can be filled with; undefined while it loads. */
  readonly resources: Partial<OrchestrationResources> | undefined;
}

/** The editor with the build assistant beside it. While there is a proposal, the canvas shows that. */
function EditorWithAssistant({ resources, ...editor }: AssistedEditorProps) {
  const t = useTranslate();
  // Gets the user's own session; the one to be shown comes back in shown and may be that of the
  // preview.
  const assistant = useBuildAssistant(editor.session);
  const { conversation, isOpen, setOpen, preview, shown, tools } = assistant;
  // Becomes true when the launcher opens the panel. The launcher is mounted anew when the panel
  // closes and then takes the focus, which it must not do when the editor first appears.
  const [wasOpen, setWasOpen] = useState(false);
  // The choice of columns is persisted under this key, so it can still say "hidden" when there is
  // no proposal; hence the checks of preview below.
  const [columns, collapse] = usePersistedColumns("cvn.orchestration.assistantColumns");
  const [flowId, planId] = [useId(), useId()];
  // Only a proposal is looked at in columns, of which one always stays.
  const isPlanHidden = preview !== undefined && columns["plan"] === true;
  // The panel's column wins if both are stored as collapsed: the panel is hidden and the flow
  // stays.
  const isFlowHidden = preview !== undefined && columns["flow"] === true && !isPlanHidden;
  // Text not yet sent would be lost on leaving. Spaces alone don't count as text.
  useLeaveGuard(useStore(conversation.store, ({ unsent }) => unsent.text.trim() !== ""));
  // Makes the launcher show its dot while the panel is closed.
  const hasProposal = useStore(conversation.store, (state) => state.proposal !== undefined);
  const addedNodeIds = useStore(conversation.store, (state) => state.addedNodeIds);
  useEffect(() => {
    // A description written before the editor opened is sent as the first prompt, with the panel
    // opened to show the answer. Without one the panel is left as it is.
    const prompt = takeDescription(editor.session.definition.id);
    if (prompt === undefined) return;
    setOpen(true);
    void conversation.ask({ prompt });
  }, [editor.session, conversation, setOpen]);
  // A changed shown.key mounts the editor anew, so no state of one session is carried into
  // another, and the viewport key is extended by shown.viewport to tell the views apart. Collapsed
  // columns are hidden by CSS rather than removed, so the canvas and the panel keep their state,
  // and the ids that the collapse buttons refer to stay in the page.
  return (
    <div className="flex min-h-0 grow">
      <div id={flowId} className={cn("flex min-h-0 min-w-0 grow", isFlowHidden && "hidden")}>
        {preview && <ProposalMarks {...preview} />}
        <OrchestrationEditor
          key={shown.key}
          {...editor}
          session={shown.session}
          tools={tools}
          isEditable={!preview}
          newNodeIds={preview ? undefined : addedNodeIds}
          viewportKey={editor.viewportKey + (shown.viewport ?? "")}
          overlay={
            !isOpen && (
              <AssistantLauncher
                hasNews={hasProposal}
                takesFocus={wasOpen}
                onOpen={() => {
                  setOpen(true);
                  setWasOpen(true);
                }}
              />
            )
          }
          templates={
            <>
              <p className="mt-4">
                <Button tone="primary" icon={WandSparkles} onClick={() => setOpen(true)}>
                  {t("orchestration.assistant.describe")}
                </Button>
              </p>
              {editor.templates}
            </>
          }
        />
      </div>
      {isOpen && preview && (
        <div className="flex shrink-0 flex-col gap-1 border-l border-line bg-surface p-1.5">
          {!isPlanHidden && (
            <CollapseColumnButton
              side="left"
              columnId={flowId}
              name={t("orchestration.assistantResult.flow")}
              isCollapsed={isFlowHidden}
              onChange={(isCollapsed) => collapse("flow", isCollapsed)}
            />
          )}
          {!isFlowHidden && (
            <CollapseColumnButton
              side="right"
              columnId={planId}
              name={t("orchestration.assistant.title")}
              isCollapsed={isPlanHidden}
              onChange={(isCollapsed) => collapse("plan", isCollapsed)}
            />
          )}
        </div>
      )}
      {isOpen && (
        <div
          id={planId}
          className={cn("flex min-h-0", isPlanHidden && "hidden", isFlowHidden && "grow *:w-full!")}
        >
          <AssistantPanel assistant={assistant} session={editor.session} resources={resources} />
        </div>
      )}
    </div>
  );
}

/** Nobody proposes changes to those who can't make them. */
export const AssistedEditor = ({ resources, ...editor }: AssistedEditorProps) =>
  editor.isEditable ? (
    <EditorWithAssistant resources={resources} {...editor} />
  ) : (
    <OrchestrationEditor {...editor} />
  );
