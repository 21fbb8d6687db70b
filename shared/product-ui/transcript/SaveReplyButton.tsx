import { workbenchAttachmentMediaType } from "@corvane/client-sdk/files/mediaTypes.ts";
import { normalizeLocalFileReference, replaceLinks } from "@corvane/client-sdk/text/linkTargets.ts";
import { markdownTitle } from "@corvane/client-sdk/text/markdownText.ts";
import type { WorkbenchMessageAttachment } from "@corvane/client-sdk/workbench/history.ts";
import type { WorkbenchOutputFile } from "@corvane/client-sdk/workbench/outputs.ts";
import { visibleExecutionReply } from "@corvane/client-sdk/workItems/executionReply.ts";
import { createContext, use } from "react";
import { useTranslate } from "../i18n/useTranslate.ts";
import { SaveToWikiButton } from "../personalWiki/dialogs/SaveToWikiButton.tsx";
import { useResources } from "../preview/resourceScope.tsx";

/** Reads what the conversation has made in its folder, into which no link of a note leads. */
export const ProducedFilesContext = createContext<() => readonly WorkbenchOutputFile[]>(() => []);

/** The attachments follow the note's text, where their links work. */
const withoutLinksTo = (text: string, paths: readonly string[]) =>
  replaceLinks(text, ({ whole, label, href }) => {
    const file = normalizeLocalFileReference(href)?.normalize() ?? "";
    const isAttached =
      /^attachment:\/\//i.test(href) || paths.some((path) => `/${file}`.endsWith(`/${path.normalize()}`));
    return isAttached ? label : whole;
  });

/** Whether the text has this name, also within a link, and not just as the end of another one. */
function isNamed(text: string, name: string): boolean {
  return [name, encodeURI(name)].some((written) => {
    let at = text.indexOf(written);
    while (at > 0 && /[\w.-]/.test(text.charAt(at - 1))) at = text.indexOf(written, at + 1);
    return at >= 0;
  });
}

/** Saves an answer as a note, with its attachments and the files that it tells of. */
export function SaveReplyButton({
  text,
  attachments = [],
}: {
  readonly text: string;
  readonly attachments?: readonly WorkbenchMessageAttachment[] | undefined;
}) {
  const t = useTranslate();
  const { actions, directory } = useResources();
  const readProduced = use(ProducedFilesContext);
  const { wikiSave, resourceVersion } = actions;
  if (!wikiSave) return null;
  const answer = visibleExecutionReply(text);

  async function namedFiles(): Promise<WorkbenchMessageAttachment[]> {
    const written = answer.normalize();
    const named = readProduced().flatMap(({ path, change }) => {
      const name = path.split(/[\\/]/).at(-1) ?? path;
      const isNew = change !== "deleted" && attachments.every((attachment) => attachment.name !== name);
      return isNew && isNamed(written, name.normalize())
        ? [{ id: path, name, path, mediaType: workbenchAttachmentMediaType(name), size: 0 }]
        : [];
    });
    // One that the user has moved since would keep the answer from being saved.
    const versions = await Promise.all(
      named.map(async ({ path }) => directory && resourceVersion?.(directory, path).catch(() => undefined)),
    );
    return named.filter((_, index) => versions[index] !== undefined);
  }

  return (
    <SaveToWikiButton
      {...wikiSave}
      name={markdownTitle(withoutLinksTo(answer, []), t("personalWiki.untitledNote"))}
      save={async (destination, title) => {
        const { answerAsFile } = await import("@corvane/client-sdk/structuredViews/markdownHtml.ts");
        const files = await namedFiles();
        const bodyMarkdown = answerAsFile(
          withoutLinksTo(
            answer,
            files.flatMap(({ path = [] }) => path),
          ),
        );
        const reply = { title, bodyMarkdown, attachments: [...attachments, ...files] };
        return wikiSave.saveReply(directory, reply, destination);
      }}
    />
  );
}
