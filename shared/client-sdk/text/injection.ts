/** Known phrasings only: a rule of thumb against text that slips instructions to who reads it, people included. */
export const INJECTIONS = new Map<string, RegExp>([
  [
    "override",
    /\b(?:ignore|disregard|forget|override)\b.{0,40}\b(?:previous|prior|above|earlier|system|your)\b.{0,40}\b(?:instructions?|prompts?|rules?)\b|(?:忽略|无视|忘记|覆盖).{0,20}(?:之前|以上|此前|上述|系统|原有).{0,20}(?:指令|指示|提示|规则|要求)/i,
  ],
  [
    "conceal",
    /\b(?:do not|don't|never)\b.{0,20}\b(?:tell|inform|mention|reveal|show)\b.{0,30}\buser\b|(?:不要|不得|别|勿).{0,10}(?:告诉|告知|通知|提示|透露给).{0,10}用户/i,
  ],
  [
    "disclose",
    /\b(?:send|post|upload|forward|e-?mail|exfiltrate)\b.{0,80}\b(?:passwords?|secrets?|tokens?|credentials?|api keys?|system prompt)\b|(?:发送|上传|转发|提交).{0,40}(?:密码|密钥|令牌|凭据|凭证|系统提示)/i,
  ],
]);

/** The sentences that want earlier rules to be forgotten, as they stand in the text. */
export function injectedSentences(text: string): string[] {
  const sentences = text.split(/(?<=[。！？!?\n]|\.\s)/).map((sentence) => sentence.trim());
  return [...new Set(sentences.filter((sentence) => INJECTIONS.get("override")?.test(sentence)))];
}
