import type { Locale } from "@corvane/localization/locales.ts";
import type { Prompt } from "../sessions/prompt.ts";
import type { Session } from "../sessions/session.ts";

interface Circumstances {
  requester(name: string): string;
  folder(folder: string): string;
}

const texts: Readonly<Record<Locale, Circumstances>> = {
  "zh-CN": {
    requester: (name) => `用户：${name}`,
    folder: (folder) => `工作文件夹：${folder}。`,
  },
  "en-US": {
    requester: (name) => `The user: ${name}`,
    folder: (folder) => `Working folder: ${folder}.`,
  },
  "ja-JP": {
    requester: (name) => `ユーザー：${name}`,
    folder: (folder) => `作業フォルダー：${folder}。`,
  },
  "ko-KR": {
    requester: (name) => `사용자: ${name}`,
    folder: (folder) => `작업 폴더: ${folder}.`,
  },
};

/** Whose work it is, and where it is done: what differs between conversations with the same agent. */
export function circumstancesOf(
  { cwd, settings, mcpServers }: Pick<Session, "cwd" | "settings" | "mcpServers">,
  { requester: { displayName } }: Pick<Prompt, "requester">,
  locale: Locale,
) {
  const told = texts[locale];
  // Its own tools take relative paths, but connectors may want whole ones.
  const needsPlace = !settings.isBackground || mcpServers.length > 0;
  return {
    requester: displayName && told.requester(displayName),
    place: needsPlace && told.folder(settings.cloud?.directory ?? cwd),
  };
}
