/** A recording that is started from a conversation, whose agent can then answer questions about the meeting. */
import { draftKeyOf, type Screen } from "./screen.ts";

/** The whole message has to ask for it: a task that also speaks of recording is for the agent. */
const REQUESTS = [
  /^(?:请|麻烦)?(?:你)?(?:帮我|给我|替我)?(?:现在)?(?:(?:开始|启动|开启|打开)(?:一下)?(?:会议|现场)?录音|(?:开始)?会议录音|(?:开始)?录(?:制|音)?(?:一下)?(?:这次|本次|这个|今天的)?会议)(?:吧|一下)?$/,
  /^(?:please |can you |could you )*(?:(?:start|begin) (?:a |the )?(?:meeting )?recording(?: (?:the |this |our |a )?meeting)?|record (?:the|this|our|a|my) meeting)(?: now| please)*$/i,
  /^(?:会議の?)?録音を?(?:開始|スタート)?(?:して|始めて)?(?:ください)?$|^会議を録音して(?:ください)?$/,
  /^(?:회의\s*)?녹음(?:을)?\s*(?:시작)?(?:해)?\s*(?:줘|주세요)?$|^회의(?:를)?\s*녹음해\s*(?:줘|주세요)$/,
];

export const asksForRecording = (text: string): boolean => {
  const request = text.trim().replace(/[.!?。！？]+$/, "");
  return REQUESTS.some((pattern) => pattern.test(request));
};

export async function startRecording(screen: Screen): Promise<boolean> {
  const key = draftKeyOf(screen.state);
  const meetingId = await screen.actions.meetingRecording?.start();
  if (!meetingId) return false;
  screen.changeDraft(key, { meetingId });
  return true;
}

export function isRecordingRequest(screen: Screen, key: string): boolean {
  const { text, attachments } = screen.draft(key);
  return screen.actions.meetingRecording !== undefined && attachments.length === 0 && asksForRecording(text);
}

/** Takes the place of sending the draft. */
export async function recordInstead(screen: Screen, key: string): Promise<void> {
  const { generation } = screen;
  const { text } = screen.draft(key);
  const isStarted = await startRecording(screen);
  if (isStarted && generation === screen.generation && screen.draft(key).text === text)
    screen.changeDraft(key, { text: "", userText: "" });
}
