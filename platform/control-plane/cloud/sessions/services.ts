import type { CloudSessionRecord } from "@corvane/client-sdk/cloud/sessionRecords.ts";
import { serviceKey } from "../../services.ts";
import type { SessionOwner } from "./transcripts.ts";

/** Called in the transaction in which one of the owner's desktops has written a conversation. */
export const sessionWriteObservers =
  serviceKey<(owner: SessionOwner, written: CloudSessionRecord) => void>("sessionWriteObservers");
