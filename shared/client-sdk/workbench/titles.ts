const MAXIMUM_TITLE = 50;
const UNTITLED = "新对话";

const MENTION = /\[(@[^\]]*)\]\(mention:\/\/[^)]*\)/gi;

/** A conversation's title until a better one comes: the beginning of what the user asked for. */
export function provisionalWorkbenchSessionTitle(
  prompt: string,
  attachmentNames: readonly string[] = [],
): string {
  const [line = attachmentNames.join("、")] = prompt.match(/\S.{0,2000}/) ?? [];
  const text = line.replace(MENTION, "$1").replace(/\s+/g, " ").trim();
  const characters = Array.from(text);
  if (characters.length <= MAXIMUM_TITLE) return text || UNTITLED;
  return `${characters.slice(0, MAXIMUM_TITLE).join("").trimEnd()}…`;
}

const TITLE_WORD = /标题|題名|\btitles?\b|タイトル|제목/i;
const ABOUT_TITLES = new RegExp(
  [
    "(?:生成|拟定|总结|概括|输出|返回|给出|起).{0,20}标题",
    "标题(?:不超过|不得|应|需|必须|如下|[:：])",
    "\\b(?:generat|creat|writ|return|provid|output|summari[sz])\\w*\\b.{0,40}\\btitle\\b",
    "\\btitle(?: is)?:",
    "タイトル(?:を(?:生成|作成)|[:：])",
    "제목(?:을 (?:생성|작성)|:)",
  ].join("|"),
  "i",
);

/**
 * Whether a generated title speaks of the making of titles, as models do that repeat what they were
 * told. A user who asks for titles may well get one about them.
 */
export const isGeneratedTaskTitleMetaInstruction = (title: string, prompt: string): boolean =>
  ABOUT_TITLES.test(title) && !TITLE_WORD.test(prompt);

const REPLY = new RegExp(
  [
    "^(?:好的|好呀|当然|没问题|明白了?|收到|了解|抱歉|对不起|很抱歉|您好|你好|谢谢)(?=[\\s，,。.！!、~～]|我|可以|$)",
    "^(?:我(?:来|会|可以|将|无法|不能|已|需要)|让我|请(?:问|您?提供|告诉)|以下是|这是)",
    "^(?:sure|certainly|of course|okay|ok|sorry|hello|hi|thanks|thank you)(?=[\\s,.!]|$)",
    "^(?:i(?:'m|’m|'ll|’ll| am| will| can|'ve|’ve| have| need)|let me|here(?:'s|’s| is| are)|could you|please provide)\\b",
    "^(?:はい、|承知|かしこまりました|申し訳|もちろん)",
    "^(?:네[,，.]|알겠습니다|죄송|물론)",
  ].join("|"),
  "i",
);

/** Whether a model answered the user instead of naming the task; words of the user's own are no answer. */
export function isGeneratedTaskTitleConversationalReply(title: string, prompt: string): boolean {
  const opening = REPLY.exec(title.trim())?.[0];
  return opening !== undefined && !prompt.toLowerCase().includes(opening.toLowerCase());
}
