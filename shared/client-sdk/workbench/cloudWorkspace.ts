/*
 * Tells an agent in the user's language which cloud directory it works in, and takes that text out
 * of a prompt again. Both directions use the same templates, so a changed wording is no longer
 * recognized in prompts that carry the earlier one.
 */
import { defaultLocale, isSupportedLocale, type Locale } from "@corvane/localization/locales.ts";

const instructions: Readonly<Record<Locale, (directory: string) => string>> = {
  "zh-CN": (directory) =>
    `你在云端电脑上工作，工作目录是 ${directory}。请在该目录中读写文件和运行命令；需要交给用户的文件，请作为云端附件交付。`,
  "en-US": (directory) =>
    `You work on a cloud computer, in the directory ${directory}. Read and write files and run commands there, and deliver files that are meant for the user as cloud attachments.`,
  "ja-JP": (directory) =>
    `あなたはクラウド上のコンピューターで作業しています。作業ディレクトリは ${directory} です。ファイルの読み書きとコマンドの実行はそこで行い、ユーザーに渡すファイルはクラウド添付ファイルとして届けてください。`,
  "ko-KR": (directory) =>
    `당신은 클라우드 컴퓨터에서 작업하고 있으며 작업 디렉터리는 ${directory}입니다. 파일을 읽고 쓰거나 명령을 실행할 때는 이 디렉터리를 사용하고, 사용자에게 줄 파일은 클라우드 첨부 파일로 전달하세요.`,
};

/** Instructions added to every prompt of an agent whose tools run in the cloud. */
export const cloudWorkbenchWorkspaceInstructions = (directory: string, locale: string | undefined): string =>
  instructions[isSupportedLocale(locale) ? locale : defaultLocale](JSON.stringify(directory));

export function withoutCloudWorkspaceInstructions(text: string): string {
  // The match includes the quotes that `JSON.stringify` added, so it fits the templates as it is.
  const directory = text.match(/"\/workspace\/sessions\/[^"]+"/g)?.at(-1) ?? "";
  // Tries the wording of every locale, as the text doesn't tell which one was used.
  return Object.values(instructions).reduce(
    (rest, added) => rest.replace(`\n\n${added(directory)}`, ""),
    text,
  );
}
