import { isRecord, isUuid } from "@corvane/client-sdk/validation/values.ts";

export const MAXIMUM_EXTERNAL_MARKDOWN_TITLE_LENGTH = 180;

/** A Markdown file from outside, as its window shows it in a tab; the host knows the file by its id. */
export interface DesktopExternalMarkdownTab {
  readonly sourceId: string;
  readonly title: string;
}

export function isDesktopExternalMarkdownTab(value: unknown): value is DesktopExternalMarkdownTab {
  if (!isRecord(value) || !isUuid(value["sourceId"])) return false;
  const { title } = value;
  return (
    typeof title === "string" && title.trim() !== "" && title.length <= MAXIMUM_EXTERNAL_MARKDOWN_TITLE_LENGTH
  );
}
