import { escapePattern } from "../text/patterns.ts";
import { trimText } from "../text/trimText.ts";
import { isFilledText, isUuid, parseJson, valueAt } from "../validation/values.ts";

export interface DelegationArtifact {
  readonly id: string;
  readonly fileName: string;
}

export function parseDelegationArtifacts(text: string): DelegationArtifact[] {
  const delivery = parseJson(text);
  const files = valueAt(delivery, "files");
  if (valueAt(delivery, "deliveryProtocol") !== "WORK_DELEGATION_ARTIFACTS_V1" || !Array.isArray(files))
    return [];
  return files.flatMap((file) => {
    const [id, fileName] = [valueAt(file, "fileId"), valueAt(file, "fileName")];
    return isUuid(id) && isFilledText(fileName) ? { id: id.toLowerCase(), fileName } : [];
  });
}

const DOWNLOAD_PREFIX = String.raw`(?:下载|下載|download)\s*(?:(?:excel|word|powerpoint|ppt|pdf|csv|附件|文件|file)\s*)?[:：]\s*`;

/** Removes the lines that only announce a file, which is shown as a card anyway. */
export function stripArtifactDownloadLines(
  text: string,
  artifacts: readonly Pick<DelegationArtifact, "fileName">[],
): string {
  if (artifacts.length === 0) return trimText(text);
  const names = artifacts.map(({ fileName }) => escapePattern(fileName)).join("|");
  const announcement = new RegExp(String.raw`^[-*]?\s*(?:${DOWNLOAD_PREFIX})?(?:${names})$`, "iu");
  return trimText(
    text
      .split("\n")
      .filter((line) => !announcement.test(line.trim()))
      .join("\n")
      .replace(/\n{3,}/g, "\n\n"),
  );
}

const ATTACHMENT_LINK = /!?\[((?:\\.|[^\\[\]\n])*)\]\(attachment:\/\/[^)\s]*\)/g;

/** The files that a result links to. */
export const linkedArtifacts = (text: string): Pick<DelegationArtifact, "fileName">[] =>
  [...text.matchAll(ATTACHMENT_LINK)].map(([, name = ""]) => ({
    fileName: name.replace(/\\([[\]])/g, "$1"),
  }));

/** An agent's result beside the cards of its files. */
export const resultTextWithoutFiles = (
  text: string,
  artifacts: readonly Pick<DelegationArtifact, "fileName">[],
): string =>
  stripArtifactDownloadLines(
    text.replace(ATTACHMENT_LINK, (_link, name: string) => name.replace(/\\([[\]])/g, "$1")),
    artifacts,
  );
