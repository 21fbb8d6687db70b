/*
 * Tells the reader which requirement is missing and, where the app can set it up, links to that.
 */
import type { MeetingRequirement } from "@corvane/client-sdk/meetings/records.ts";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useMeetings } from "../context.ts";

/** Names the model that a text waits for, where that text would stand. */
export function Missing({ requirement }: { readonly requirement: MeetingRequirement }) {
  const t = useTranslate();
  // Both the map and its entry may be absent; the sentence then stands alone, without a link.
  const onConfigure = useMeetings().onConfigure?.[requirement];
  return (
    <p className="text-muted">
      {t(`meetingClient.missing.${requirement}`)}{" "}
      {onConfigure && <TextButton onClick={onConfigure}>{t("meetingClient.missing.configure")}</TextButton>}
    </p>
  );
}
