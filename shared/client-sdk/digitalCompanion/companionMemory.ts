import { companionMemoryOwnWords } from "./memory/admission.ts";

const IMPORT = /导入|\bimport(?:s|ing)?\b|インポート|取り込|가져오|가져와|불러오|불러와/i;
/** A computer's memory has other names in some languages, and is never many. */
const MEMORIES = /记忆|記憶|\bmemories\b|기억/i;
const REFUSAL =
  /不要|不用|不必|请勿|别(?=[把将再导])|\bnot\b|\bnever\b|n['’]t\b|しない|せずに|ないで|마세요|하지 ?마|지 않/i;

/**
 * Whether the user asks to have memories imported into their companion, which the agent may do in no
 * other turn. One sentence must ask for it.
 */
export const companionMemoryImportRequested = (prompt: string): boolean =>
  companionMemoryOwnWords(prompt)
    .split(/[。！？!?\n]|\.\s/)
    .some((sentence) => IMPORT.test(sentence) && MEMORIES.test(sentence) && !REFUSAL.test(sentence));
