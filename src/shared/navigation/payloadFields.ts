import { choiceReader } from "../ipc/payload.ts";

export const readPinTarget = choiceReader("targetType", ["WORK_ITEM", "PROJECT"]);
