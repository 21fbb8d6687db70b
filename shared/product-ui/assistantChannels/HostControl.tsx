/*
 * Offers the choice between LOCAL and CLOUD as the host of an assistant, with value and changes
 * left to the caller.
 */
import type { AssistantExecutionHost } from "@corvane/client-sdk/assistantChannels/channels.ts";
import Cloud from "lucide-react/icons/cloud";
import Monitor from "lucide-react/icons/monitor";
import { SegmentedControl } from "../components/forms/SegmentedControl.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";

interface HostControlProps {
  readonly "aria-label": string;
  readonly value: AssistantExecutionHost;
  readonly disabled?: boolean;
  readonly onValueChange: (host: AssistantExecutionHost) => void;
}

export function HostControl(props: HostControlProps) {
  const t = useTranslate();
  // The props are spread first, so the name, value, disabled flag and handler pass through as
  // given, while the choices set after them stay fixed.
  return (
    <SegmentedControl
      {...props}
      choices={[
        {
          value: "LOCAL",
          label: t("assistantChannels.host.LOCAL"),
          icon: <Monitor className="size-3.5" />,
        },
        {
          value: "CLOUD",
          label: t("assistantChannels.host.CLOUD"),
          icon: <Cloud className="size-3.5" />,
        },
      ]}
    />
  );
}
