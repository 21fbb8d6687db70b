import { markdownTitle } from "@corvane/client-sdk/text/markdownText.ts";
import type { WorkbenchMessageAttachment } from "@corvane/client-sdk/workbench/history.ts";
import { visibleExecutionReply } from "@corvane/client-sdk/workItems/executionReply.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { SaveToWikiButton } from "../personalWiki/dialogs/SaveToWikiButton.tsx";
import { useResources } from "../preview/resourceScope.tsx";

/** The attachments follow the note's text, where their links work. */
const withoutAttachmentLinks = (text: string) =>
  text.replaceAll(/!?\[([^\]]*)\]\(<?attachment:\/\/[^)]*\)/gi, "$1");

/** Saves an answer with its attachments as a note. */
export function SaveReplyButton({
  text,
  attachments = [],
}: {
  readonly text: string;
  readonly attachments?: readonly WorkbenchMessageAttachment[] | undefined;
}) {
  const t = useTranslate();
  const { actions, directory } = useResources();
  const { wikiSave } = actions;
  if (!wikiSave) return null;
  const answer = withoutAttachmentLinks(visibleExecutionReply(text));
  return (
    <SaveToWikiButton
      {...wikiSave}
      name={markdownTitle(answer, t("personalWiki.untitledNote"))}
      save={async (destination, title) => {
        const { answerAsFile } = await import("@corvane/client-sdk/text/fileMarkdown.ts");
        const bodyMarkdown = answerAsFile(answer);
        return wikiSave.saveReply(directory, { title, bodyMarkdown, attachments }, destination);
      }}
    />
  );
}
