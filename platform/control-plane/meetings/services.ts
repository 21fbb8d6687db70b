import type { WorkspaceCaller } from "../module.ts";
import { serviceKey } from "../services.ts";

export const isOwnMeeting =
  serviceKey<(owner: WorkspaceCaller, meetingId: string) => boolean>("own meetings");

/** The finished minutes of the member's own meeting, as models read them; undefined while there are none. */
export const meetingMinutes =
  serviceKey<
    (
      owner: WorkspaceCaller,
      meetingId: string,
    ) => { readonly title: string; readonly text: string } | undefined
  >("meeting minutes");
