const MAXIMUM_TITLE = 50;
const UNTITLED = "新对话";

const MENTION = /\[(@[^\]]*)\]\(mention:\/\/[^)]*\)/gi;

/** The text that the user sees of a prompt: mention links show as their names. */
export const visibleWorkbenchTitlePrompt = (prompt: string): string => prompt.replace(MENTION, "$1").trim();

const MAXIMUM_PREVIEW = 160;

/** One line of what the user wrote; nothing for a message that only carries files. */
export function workbenchUserMessagePreview(text: string): string | undefined {
  const [beginning = ""] = /\S[^]{0,2000}/.exec(text) ?? [];
  const characters = Array.from(visibleWorkbenchTitlePrompt(beginning).replace(/\s+/g, " "));
  return characters.slice(0, MAXIMUM_PREVIEW).join("").trimEnd() || undefined;
}

/** A conversation's title until a better one comes: the beginning of what the user asked for. */
export function provisionalWorkbenchSessionTitle(
  prompt: string,
  attachmentNames: readonly string[] = [],
): string {
  const [line = attachmentNames.join("、")] = prompt.match(/\S.{0,2000}/) ?? [];
  const text = visibleWorkbenchTitlePrompt(line).replace(/\s+/g, " ");
  const characters = Array.from(text);
  if (characters.length <= MAXIMUM_TITLE) return text || UNTITLED;
  return `${characters.slice(0, MAXIMUM_TITLE).join("").trimEnd()}…`;
}

/**
 * A generated title is judged again with every later prompt, which may have none of its words. So
 * these are openings and phrases that no one's task is called by.
 */
const ABOUT_TITLES = new RegExp(
  [
    "(?:会话|对话|聊天|任务|用户(?:消息|请求)|简短|简洁).{0,8}标题",
    "^标题\\s*[:：]|标题(?:不超过|不得|应为|必须)",
    "\\b(?:short|concise|brief|conversation|chat|session|task) title\\b|^title\\s*:",
    "(?:会話|短い|簡潔な)タイトル|^タイトル\\s*[:：]",
    "(?:대화|짧은|간결한) 제목|^제목\\s*:",
  ].join("|"),
  "i",
);

/** Whether a model repeated what it was told about titles, which a user may also have asked about. */
export const isGeneratedTaskTitleMetaInstruction = (title: string, prompt: string): boolean =>
  ABOUT_TITLES.test(title) && !/标题|\btitle|タイトル|제목/i.test(prompt);

const REPLY = new RegExp(
  [
    "^(?:好的|当然|没问题|明白了?|收到|抱歉|对不起|很抱歉|您好|你好)(?:[，,。.！!]|$)",
    "^我(?:来|会|可以|将|已经?)(?:帮|为)|^(?:很抱歉|抱歉)?我(?:无法|不能)|^请(?:您|你)?(?:提供|告诉我)|^以下是",
    "^(?:sure|certainly|of course|okay|ok|sorry|hello|hi)[,.!]",
    "^i(?:['’]m| am) (?:sorry|unable)|^i (?:can(?:not|['’]t)? |will )|^i['’]ll |^here(?:['’]s| is| are) |^please provide ",
    "^(?:はい、|承知|かしこまりました|申し訳)",
    "^(?:네[,，.]|알겠습니다|죄송)",
  ].join("|"),
  "i",
);

/** Whether a model answered the user instead of naming the task; the user's own words are no answer. */
export function isGeneratedTaskTitleConversationalReply(title: string, prompt: string): boolean {
  const opening = REPLY.exec(title.trim())?.[0];
  return opening !== undefined && !prompt.toLowerCase().includes(opening.toLowerCase());
}

export const workbenchSessionDisplayTitle = (session: {
  readonly title?: string | undefined;
  readonly prompt: string;
}): string => session.title ?? provisionalWorkbenchSessionTitle(session.prompt);
